// Changes of a database's structure that leave a record in it.
#pragma once

#include <string>
#include <string_view>

#include "service/studio/queries.h"

namespace kivo::studio {

// The record: version, name and text of every migration, oldest first. A database without any has no such
// table: the error is 42P01 or 3F000 then.
constexpr const char* list_migrations_sql =
    "select version, name from voveraze_migrations.schema_migrations order by version";
const TableName migrations_table = {"voveraze_migrations", "schema_migrations"};

// One text that applies the migration and records it, both or neither, to be run with Access::write. Throws
// for what is no SQL, and for what would end the transaction. Takes its time: call it on the blocking pool.
std::string migration_sql(const std::string& query, const std::string& name);

// Throws for what migration_sql() would refuse.
void check_migration(const std::string& query, const std::string& name);

// What stands before the migration's own text: errors count their positions from there.
extern const std::string_view migration_start;

}  // namespace kivo::studio
