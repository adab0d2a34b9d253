#include "clerk/branches.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "clerk/migrations.h"
#include "clerk/run.h"
#include "clerk/sql_parser.h"
#include "common/error.h"
#include "common/sql.h"
#include "common/text_file.h"

// One row for each thing that a schema holds.
KIVO_TEXT_FILE(objects_sql, "clerk/objects.sql");

namespace kivo::clerk {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t largest_history = 8 << 20, most_statements = 100'000, most_told = 50;

constexpr char moved[] = "Parent changed or has unrecorded schema changes; operation aborted";

const std::string history_sql =
    "select coalesce(jsonb_agg(jsonb_build_object('version',version,'name',name,'statements',statements)"
    " order by version),'[]') from voveraze_migrations.schema_migrations";

const std::string fingerprint_sql =
    std::string(objects_sql) +
    " select md5(coalesce(jsonb_agg(objects order by objects::text)::text,'')) from objects";

// Nobody's functions count as the system's, and names are told alike everywhere.
const std::string system_only = "set local search_path = pg_catalog;\n";

// Long enough to build an index on a large table, but no migration may hold up all branches for good.
std::string run(const Database& database, const std::string& text) {
  try {
    return run(database, "-c standard_conforming_strings=on -c lock_timeout=30s", text, 10min);
  } catch (const Error& error) {
    if (error.code() == "55P03")
      throw Error("The migrations waited 30 seconds for a lock that another session of the database holds");
    if (error.code() == "timed_out") throw Error("The migrations took longer than ten minutes");
    throw;
  }
}

std::string look(const Database& database, const std::string& select) {
  return run(database, "begin read only; " + system_only + select);
}

// Its text is a literal of its own, so that nothing in a migration can end it.
std::string guard(const Json& history, const std::string& fingerprint) {
  const std::string check = "begin if (" + history_sql + ") <> " + sql::literal(json::to_text(history)) +
                            "::jsonb or (" + fingerprint_sql + ") <> " + sql::literal(fingerprint) +
                            " then raise exception '" + moved + "'; end if; end";
  return system_only + "do " + sql::literal(check) + ";\nset local search_path to default;\n";
}

// SQL that repeats the migrations and records them, all in the transaction that has begun; only after new
// values of an enum, another one begins.
std::string script_of(const Json& history) {
  if (!history.is_array()) throw Error("Invalid migration history");
  std::string script;
  bool has_new_value = false;  // of an enum, which nobody can use before it's committed
  for (const Json& migration : history) {
    if (std::exchange(has_new_value, false)) script += "commit; " + std::string(migration_start);
    const Json statements = migration.value("statements", Json()),
               version = migration.value("version", Json()), name = migration.value("name", Json());
    if (!statements.is_array())
      throw Error("Migration history lacks replayable statements; create a baseline before branching");
    if (statements.empty()) throw Error("Migration has no replayable statements");
    if (!version.is_string()) throw Error("Invalid migration version");
    const std::string title = name.is_string() ? name.get<std::string>() : "";
    std::string texts;
    for (const Json& statement : statements) {
      if (!statement.is_string()) throw Error("Invalid migration statement");
      check_migration(statement, title);
      has_new_value |= std::ranges::count(statement_kinds(statement), "AlterEnumStmt") > 0;
      script += statement.get<std::string>() + "\n;\n";
      texts += (texts.empty() ? "" : ",") + sql::literal(statement.get<std::string>());
    }
    script += "insert into voveraze_migrations.schema_migrations(version,name,statements) values(" +
              sql::literal(version.get<std::string>()) + "," + sql::literal(title) + ",array[" + texts +
              "]);\n" +
              "reset session authorization; reset all;\n";  // each was written for a session of its own
  }
  if (script.size() > largest_history) throw Error("Migration replay exceeds 8 MiB");
  return script;
}

}  // namespace

Reply<History> history(const History& question, const std::string&) {
  std::string found = "[]";
  try {
    found = look(question.database, history_sql);
  } catch (const Error& error) {
    if (error.code() != "42P01" && error.code() != "3F000") throw;  // there never was a migration
  }
  std::size_t count = 0;
  for (const Json& migration : json::parse(found)) count += 1 + migration.at("statements").size();
  if (found.size() > 2 * largest_history || count > most_statements)
    throw Error("The project has more migrations than branches can repeat, which is 8 MiB");
  return {{}, std::move(found)};
}

Reply<Replay> replay(const Replay& question, const std::string& text) {
  const Json wanted = json::parse(text), expected = json::member(wanted, "expected");
  const std::string script = std::string(migration_start) +
                             (expected.is_null() ? "" : guard(expected, question.fingerprint)) +
                             script_of(wanted.at("migrations")) + "commit;";
  try {
    run(question.database, script);
  } catch (const Error& error) {
    if (error.message() == moved) throw Error(moved);  // ours, and so without a code of the database's
    throw;
  }
  return {};
}

Reply<Fingerprint> fingerprint(const Fingerprint& question, const std::string&) {
  return {{}, look(question.database, fingerprint_sql)};
}

Reply<Differences> differences(const Differences& question, const std::string&) {
  static const std::set<std::string> parts_of_tables = {"column", "constraint", "policy", "index", "trigger"};
  const std::string all = std::string(objects_sql) + " select jsonb_agg(objects) from objects";
  std::map<Json, std::string> names;  // of what only one has
  for (const Database& database : {question.one, question.other})
    for (const Json& object : json::parse(look(database, all))) {
      std::string name = object.at(0).get<std::string>() + " " + object.at(1).get<std::string>();
      if (object.size() > 2) name += "." + object[2].get<std::string>();
      if (parts_of_tables.contains(object[0])) name += "." + object[3].get<std::string>();
      if (!names.emplace(object, name).second) names.erase(object);
    }
  // list_tables shows columns and constraints of tables that only one has. Those that differ are here twice.
  std::map<std::string, int> tables;
  for (const auto& [object, name] : names)
    if (object[0] == "relation") ++tables[name];
  std::set<std::string> told;
  for (const auto& [object, name] : names) {
    const bool is_shown =
        (object[0] == "column" || object[0] == "constraint") &&
        tables["relation " + object[1].get<std::string>() + "." + object[2].get<std::string>()] == 1;
    if (!is_shown) told.insert(name);
  }
  std::string list;
  std::size_t count = 0;
  for (const std::string& name : told)
    if (++count <= most_told) list += (list.empty() ? "" : ", ") + name;
  if (count > most_told) list += " and " + std::to_string(count - most_told) + " more";
  return {{}, std::move(list)};
}

}  // namespace kivo::clerk
