/*
 * Builds one SQL text that applies a migration and records it. check_migration() first refuses
 * what doesn't fit; then migration_start opens the transaction, takes a lock and makes sure of the
 * table, the migration's own text follows, and an insert and the commit end it. As all of it is
 * one transaction, an error anywhere leaves neither the change nor the record.
 */
#include "clerk/migrations.h"

#include <algorithm>

#include "clerk/sql_parser.h"
#include "common/error.h"
#include "common/ids.h"

namespace kivo::clerk {

// What is there already isn't touched: that would keep others from reading the record meanwhile. Another
// role's table could have triggers.
const std::string_view migration_start =
    "begin; do $lock$ begin perform pg_catalog.pg_advisory_xact_lock(675820105); "
    "if exists (select from pg_catalog.pg_class c join pg_catalog.pg_roles r on r.oid = c.relowner "
    "where c.oid = pg_catalog.to_regclass('voveraze_migrations.schema_migrations') and not r.rolsuper) then "
    "raise 'voveraze_migrations.schema_migrations belongs to a role that isn''t a superuser'; end if; "
    "if (select count(*) from pg_catalog.pg_attribute where attname in ('name', 'statements') "
    "and not attisdropped and attrelid = pg_catalog.to_regclass('voveraze_migrations.schema_migrations')) "
    "< 2 then create schema if not exists voveraze_migrations; "
    "create table if not exists voveraze_migrations.schema_migrations (version text primary key); "
    "alter table voveraze_migrations.schema_migrations add column if not exists name text; "
    "alter table voveraze_migrations.schema_migrations add column if not exists statements text[]; "
    "end if; end $lock$;\n";

void check_migration(const std::string& query, const std::string& name) {
  if (query.size() > 1 << 20) throw Error("Migration exceeds 1 MiB", "too_large");
  const auto kinds = statement_kinds(query);
  // Nothing but blanks or comments gives no kinds. A commit within the query would end the
  // transaction that migration_start began, and what follows would no longer be undone with the
  // rest.
  if (kinds.empty() || std::find(kinds.begin(), kinds.end(), "TransactionStmt") != kinds.end())
    throw Error("Migration must contain SQL without transaction control statements");
  if (name.find('\0') != name.npos) throw Error("A migration's name must not contain a zero byte");
}

std::string migration_sql(const std::string& query, const std::string& name) {
  check_migration(query, name);
  // Quoted by words that nobody can know before.
  std::string tag = new_uuid();
  // The tag of a dollar quote is spelled like an identifier and takes no hyphens.
  std::erase(tag, '-');
  tag = "$kivo_" + tag + "$";
  // The line break behind the query matters: if it ends in a comment, as in "select 1 -- done",
  // the semicolon and the insert would otherwise become part of that comment. Name and query need
  // no escaping between the tags.
  return std::string(migration_start) + query +
         "\n; insert into voveraze_migrations.schema_migrations(version,name,statements) "
         "values(pg_catalog.to_char(pg_catalog.clock_timestamp(),'YYYYMMDDHH24MISSUS')," +
         tag + name + tag + ",array[" + tag + query + tag + "]); commit;";
}

}  // namespace kivo::clerk
