/*
 * Runs a query of somebody else's over a copy of the log's window in a database in memory.
 * query_log() fills that database first and then puts limits, its own trim functions, an
 * authorizer and a clock on the connection, because filling it needs what is forbidden afterwards.
 * The query is compiled twice: require_reading() judges it, and read_rows() runs it and collects
 * JSON. What SQLite refuses on the way goes through refuse() to become an error with a helpful
 * text.
 */
#include "clerk/log_query.h"

#include <sqlite3.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <memory>
#include <string_view>
#include <unordered_set>

#include "common/error.h"
#include "common/json.h"
#include "common/log_store.h"
#include "common/sqlite.h"
#include "common/text.h"
#include "common/utf8.h"

namespace kivo::clerk {
namespace {

using namespace std::chrono_literals;

constexpr size_t longest_sql = 65'536, largest_result = 1 << 20, most_rows = 10'000;

// The clock is looked at between steps only, and a single function or pattern takes the longer the longer its
// texts are.
constexpr int longest_value = 65'536, longest_pattern = 1000, most_functions = 100;

// Added to what SQLite has in use when the query begins, since its limit is for the whole process.
// 256 << 20 bytes are the 256 MB that refuse() speaks of.
constexpr sqlite3_int64 most_for_query = 256 << 20;

// Two of these views show the same entries, those of the service `functions`.
constexpr std::pair<const char*, const char*> views[] = {
    {"edge_logs", "rest"},         {"postgres_logs", "postgres"}, {"auth_logs", "auth"},
    {"storage_logs", "storage"},   {"realtime_logs", "realtime"}, {"function_edge_logs", "functions"},
    {"function_logs", "functions"}};

void fill(SQLite::Database& snapshot, const LogWindow& window) {
  log_store::copy(window.store, window.project, window.from, window.to, snapshot);
  for (const auto& [view, service] : views)
    snapshot.exec("CREATE VIEW " + std::string(view) + " AS SELECT * FROM logs WHERE service='" + service +
                  "'");
}

// SQLite's tables of what a JSON text holds. They come into being when they are first named, which the query
// itself may not do.
constexpr const char* json_tables[] = {"json_each", "json_tree"};

bool is_of_json(std::string_view table) {
  return std::ranges::find(json_tables, table) != std::end(json_tables);
}

// Parts of the query itself (with c as ...) are named when no column of them is read.
bool is_readable(std::string_view table, std::string_view column) {
  // SQLite gives an empty column for a table that is named without any column being read, as in
  // select count(*) from c. Its own tables, such as sqlite_master, are refused even then.
  return (column.empty() && !table.starts_with("sqlite_")) || table == "logs" || is_of_json(table) ||
         std::ranges::any_of(views, [&](const auto& view) { return table == view.first; });
}

bool is_harmless(std::string_view function) {
  constexpr std::string_view harmful[] = {"readfile", "writefile", "load_extension"};
  return std::ranges::find(harmful, function) == std::end(harmful);
}

int authorize(void* functions, int action, const char* first, const char* second, const char*, const char*) {
  const bool allowed =
      action == SQLITE_SELECT || action == SQLITE_RECURSIVE ||
      (action == SQLITE_READ && is_readable(first, second)) ||
      (action == SQLITE_FUNCTION && is_harmless(second) && ++*static_cast<int*>(functions) <= most_functions);
  return allowed ? SQLITE_OK : SQLITE_DENY;
}

// SQLite's own functions take seconds to trim one long text of another's characters, even of the longest ones
// that we allow. These go through both once.
struct Trim {
  const char* name;
  bool left, right;
};
constexpr Trim trims[] = {{"trim", true, true}, {"ltrim", true, false}, {"rtrim", false, true}};

// In bytes: 2 for a text that starts with ä. The text must not be empty, and the loop relies on
// starts_character() being true at the text's end.
size_t first_character(std::string_view text) {
  size_t size = 1;
  while (!starts_character(text, size)) ++size;
  return size;
}

// Goes back from the last byte to the one that starts its character. The text must not be empty,
// or `at` would wrap around.
size_t last_character(std::string_view text) {
  size_t at = text.size() - 1;
  while (!starts_character(text, at)) --at;
  return text.size() - at;
}

void trim(sqlite3_context* context, int count, sqlite3_value** values) {
  // sqlite3_value_text() must come first: it may turn a number into text, as for rtrim(5.50, 0),
  // and sqlite3_value_bytes() then gives the length of that text.
  const auto text_of = [](sqlite3_value* value) {
    const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(value));
    return std::string_view(text ? text : "", text ? size_t(sqlite3_value_bytes(value)) : 0);
  };
  // Without a result set, SQLite takes NULL as the result, which is what its own trim gives for a
  // NULL.
  for (int i = 0; i < count; ++i)
    if (sqlite3_value_type(values[i]) == SQLITE_NULL) return;
  const Trim& sides = *static_cast<const Trim*>(sqlite3_user_data(context));
  // A set, so that looking up a character doesn't take longer the more of them there are. The
  // views point into the second argument, which stays in place during the call.
  std::unordered_set<std::string_view> characters;
  for (std::string_view rest = count > 1 ? text_of(values[1]) : " "; !rest.empty();) {
    characters.insert(rest.substr(0, first_character(rest)));
    rest.remove_prefix(first_character(rest));
  }
  // For trim('äbäcbü', 'bä') the left side loses ä, b and ä and stops at c, the right side stops
  // at ü at once, and cbü is left.
  std::string_view text = text_of(values[0]);
  while (sides.left && !text.empty() && characters.contains(text.substr(0, first_character(text))))
    text.remove_prefix(first_character(text));
  while (sides.right && !text.empty() && characters.contains(text.substr(text.size() - last_character(text))))
    text.remove_suffix(last_character(text));
  // SQLITE_TRANSIENT lets SQLite make a copy, as the text lies within an argument that is gone
  // after the call.
  sqlite3_result_text(context, text.data(), int(text.size()), SQLITE_TRANSIENT);
}

using Clock = std::chrono::steady_clock;

// Anything but 0 makes SQLite stop the query with SQLITE_INTERRUPT, which refuse() puts into
// words.
int is_over(void* end) { return Clock::now() > *static_cast<Clock::time_point*>(end); }

// What SQLite refuses, in words that help.
[[noreturn]] void refuse(sqlite3* snapshot) {
  // This is the connection's latest error, so nothing else may use the connection between the
  // failure and this call.
  switch (sqlite3_errcode(snapshot)) {
    case SQLITE_NOMEM:
      throw Error("The log query needs more than 256 MB of memory");
    case SQLITE_INTERRUPT:
      throw Error("The log query took longer than 5 seconds");
    default:
      throw Error(sqlite3_errmsg(snapshot), "refused_sql");
  }
}

Json read_value(SQLite::Column column) {
  if (column.isNull()) return nullptr;
  if (column.isInteger()) return column.getInt64();
  // JSON has no infinity, so null stands for it.
  if (column.isFloat()) return std::isfinite(column.getDouble()) ? Json(column.getDouble()) : Json();
  if (column.isBlob()) throw Error("Binary log result unsupported");
  std::string text = column.getString();
  if (!is_utf8(text)) throw Error("Log result is not UTF-8");
  return text;
}

struct Finalize {
  void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};

// One statement that only reads, and nothing behind it but white space and comments.
void require_reading(sqlite3* snapshot, const std::string& sql) {
  const char* rest = sql.c_str();
  // Each call compiles one statement and moves `rest` behind it. For "select 1; select 2" the
  // second call finds a statement; where only white space or comments are left, SQLite reports
  // success with a null statement.
  const auto next = [&] {
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v2(snapshot, rest, -1, &statement, &rest) != SQLITE_OK) refuse(snapshot);
    return std::unique_ptr<sqlite3_stmt, Finalize>(statement);
  };
  const auto statement = next();
  if (!statement || !sqlite3_stmt_readonly(statement.get())) throw Error("Log queries must be read-only");
  if (sqlite3_bind_parameter_count(statement.get()) > 0) throw Error("Log queries take no parameters");
  if (next()) throw Error("Log queries must be a single statement");
}

LogRows read_rows(SQLite::Database& snapshot, const std::string& sql, size_t most) {
  SQLite::Statement statement(snapshot, sql);
  LogRows rows = {.list = "["};
  for (size_t size = 0; statement.executeStep();) {
    // Columns of the same name share one key, and the value of the last one stays.
    Json row = Json::object();
    for (int i = 0; i < statement.getColumnCount(); ++i)
      row[statement.getColumnName(i)] = read_value(statement.getColumn(i));
    const std::string text = json::to_text(row);
    size += text.size();
    if (size > largest_result || rows.total == most_rows)
      throw Error("Log result exceeds limit: at most 10,000 rows and 1 MiB");
    ++rows.total;
    // The rows go on being counted, and held to the limits above, when the list is full. As size
    // only grows, no later row gets in after one that didn't, so the list has no gaps: with rows
    // of 40 bytes and 100 as `most`, two are shown.
    if (size > most) continue;
    if (rows.shown++) rows.list += ',';
    rows.list += text;
  }
  rows.list += ']';
  return rows;
}

}  // namespace

LogRows query_log(const std::string& sql, const LogWindow& window, size_t most) {
  if (sql.size() > longest_sql) throw Error("Log SQL exceeds 64 KiB");
  if (sql.find('\0') != sql.npos) throw Error("Log SQL must not contain a zero byte");
  SQLite::Database snapshot(":memory:", SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE | SQLite::OPEN_URI);
  fill(snapshot, window);
  for (const std::string table : json_tables) snapshot.exec("SELECT 1 FROM " + table + "('[]')");
  snapshot.exec("PRAGMA temp_store=MEMORY; PRAGMA query_only=ON");
  sqlite3* handle = snapshot.getHandle();
  sqlite3_limit(handle, SQLITE_LIMIT_LENGTH, longest_value);
  sqlite3_limit(handle, SQLITE_LIMIT_LIKE_PATTERN_LENGTH, longest_pattern);
  // A function of the same name and number of arguments replaces SQLite's own. Both numbers are
  // needed, or the built-in one would still answer for the other.
  for (const Trim& each : trims)
    for (const int count : {1, 2})
      sqlite3_create_function(handle, each.name, count, SQLITE_UTF8 | SQLITE_DETERMINISTIC,
                              const_cast<Trim*>(&each), trim, nullptr, nullptr);
  // SQLite keeps pointers to this and to `end`, so both must live as long as queries run.
  int functions = 0;
  sqlite3_set_authorizer(handle, authorize, &functions);
  Clock::time_point end = Clock::now() + 5s;
  sqlite3_progress_handler(handle, 10, is_over, &end);
  // Of all that this process has open. Already reading a short question can take any amount.
  sqlite3_hard_heap_limit64(sqlite3_memory_used() + most_for_query);

  require_reading(handle, sql);
  // read_rows() compiles the query again and authorize() counts again with it. Without this, a
  // query with 60 functions would come to 120 and be denied.
  functions = 0;  // they are counted once more
  // Only SQLite's exceptions get new words; the errors that read_rows() throws itself pass
  // through.
  try {
    return read_rows(snapshot, sql, most);
  } catch (const SQLite::Exception&) {
    refuse(handle);
  }
}

}  // namespace kivo::clerk
