/*
 * Works on migration histories, JSON arrays of objects with a version, a name and statements.
 * replay() turns one into an SQL script that runs the statements and records them again. The other
 * functions compare histories, cut them and join them, and appended() renumbers versions where the
 * order demands it.
 */
#include "service/mcp/tools/branch_history.h"

#include <algorithm>
#include <utility>

#include "common/error.h"
#include "common/sql.h"
#include "service/studio/migrations.h"
#include "service/studio/sql_parser.h"

namespace kivo::mcp {
namespace {

constexpr size_t largest_replay = 8 << 20;

// Versions are decimal numbers, and compared as texts: so they keep their length.
std::string raised(std::string version) {
  // Carries from the last digit: 1299 becomes 1300, while 999 runs out of digits here and grows to
  // 1000.
  for (size_t at = version.size(); at-- > 0;) {
    if (version[at] != '9') {
      ++version[at];
      return version;
    }
    version[at] = '0';
  }
  return "1" + version;
}

bool is_number(const std::string& text) {
  return !text.empty() && text.size() <= 38 && text.find_first_not_of("0123456789") == text.npos;
}

std::string version_of(const Json& migration) {
  if (!migration.is_object() || !migration.contains("version") || !migration["version"].is_string())
    throw Error("Invalid migration version");
  return migration["version"];
}

// Of equal length, with zeros in front.
bool is_less(std::string left, std::string right) {
  // Padding makes the comparison of texts one of numbers: 9 and 10 are compared as 09 and 10.
  const size_t size = std::max(left.size(), right.size());
  left.insert(0, size - left.size(), '0');
  right.insert(0, size - right.size(), '0');
  return left < right;
}

}  // namespace

std::string replay(const Json& history) {
  if (!history.is_array()) throw Error("Invalid migration history");
  std::string script;
  bool has_new_value = false;  // of an enum, which nobody can use before it's committed
  for (const Json& migration : history) {
    // Commits only when another migration follows; after the last one, the transaction is left to
    // whoever runs the script.
    if (std::exchange(has_new_value, false)) script += "commit; " + std::string(studio::migration_start);
    const Json statements = migration.value("statements", Json());
    if (!statements.is_array())
      throw Error("Migration history lacks replayable statements; create a baseline before branching");
    if (statements.empty()) throw Error("Migration has no replayable statements");
    const Json name = migration.value("name", Json());
    const std::string title = name.is_string() ? name.get<std::string>() : "";
    std::string texts;
    for (const Json& statement : statements) {
      if (!statement.is_string()) throw Error("Invalid migration statement");
      studio::check_migration(statement, title);
      has_new_value |= std::ranges::count(studio::statement_kinds(statement), "AlterEnumStmt") > 0;
      // The line break before the semicolon keeps a statement that ends in a -- comment from
      // swallowing it.
      script += statement.get<std::string>() + "\n;\n";
      texts += (texts.empty() ? "" : ",") + sql::literal(statement.get<std::string>());
    }
    script += "insert into voveraze_migrations.schema_migrations(version,name,statements) values(" +
              sql::literal(version_of(migration)) + "," + sql::literal(title) + ",array[" + texts + "]);\n" +
              "reset session authorization; reset all;\n";  // each was written for a session of its own
  }
  // 8 << 20 is 8388608 bytes, and a script of just that size still passes.
  if (script.size() > largest_replay) throw Error("Migration replay exceeds 8 MiB");
  return script;
}

bool is_prefix(const Json& longer, const Json& shorter) {
  // Whole migrations are compared, not just versions, and an empty history is a prefix of any. The
  // sizes come first because std::equal doesn't check the end of the longer one.
  return longer.is_array() && shorter.is_array() && shorter.size() <= longer.size() &&
         std::equal(shorter.begin(), shorter.end(), longer.begin());
}

Json common_start(const Json& one, const Json& other) {
  return Json(
      Json::array_t(one.begin(), std::mismatch(one.begin(), one.end(), other.begin(), other.end()).first));
}

Json tail(const Json& history, size_t from) {
  // Stays an empty array if from is at or past the end.
  Json rest = Json::array();
  for (size_t at = from; at < history.size(); ++at) rest.push_back(history[at]);
  return rest;
}

Json appended(const Json& history, const Json& more) {
  // Becomes the highest version of the history; versions that aren't numbers don't count.
  std::string last = "0";
  for (const Json& migration : history)
    if (const std::string version = version_of(migration); is_number(version) && is_less(last, version))
      last = version;
  Json all = history;
  for (Json migration : more) {
    std::string version = version_of(migration);
    if (version.starts_with('+')) version.erase(0, 1);
    if (!is_number(version)) throw Error("Invalid migration version");
    // Each version has to exceed the one before. After 20240105, the versions 20240101 and
    // 20240103 become 20240106 and 20240107, while 20240201 would stay.
    if (!is_less(last, version)) version = raised(last);
    // After 0010, version 11 becomes 0011, so that it also sorts behind it as a text.
    if (version.size() < last.size()) version.insert(0, last.size() - version.size(), '0');
    migration["version"] = last = version;
    all.push_back(std::move(migration));
  }
  return all;
}

}  // namespace kivo::mcp
