/*
 * Runs the query cells of a notebook one after another and gives a JSON array with an entry for
 * each. run_cells checks the notebook's version and picks the cells, and run_cell sends each to
 * the logs or the database under a fresh authorization. An Error in one cell becomes its entry and
 * doesn't stop the next. All cells draw on one budget for the text of their rows, and once it's
 * spent the rest are skipped.
 */
#include "api/mcp/tools/notebook_run.h"

#include <algorithm>
#include <set>

#include "api/mcp/tools/debugging_tools.h"
#include "api/mcp/tools/query.h"
#include "common/clock.h"
#include "common/error.h"

namespace kivo::mcp {
namespace {

// The budget counts bytes of rows, for the whole run and as the most for a single query.
// usual_rows holds where a cell sets no limit, most_rows where it asks for more.
constexpr size_t most_cells = 50, most_rows = 10'000, usual_rows = 1000, result_budget = 1'000'000;
constexpr const char* too_long =
    "Cell rows exceed the run result budget; any mutations may already have completed";

// Such as {"type":"relative","unit":"hour","amount":3}.
std::uint64_t seconds_of(const Json& range) {
  constexpr std::pair<std::string_view, std::uint64_t> units[] = {
      {"minute", 60}, {"hour", 3600}, {"day", 86'400}};
  const Json name = json::member(range, "unit");
  const auto* unit = std::ranges::find_if(units, [&](const auto& unit) { return name == unit.first; });
  if (unit == std::end(units)) throw Error("Unsupported log time unit; use minute, hour or day");
  const Json amount = range.value("amount", Json());
  // Refuses a missing, negative or fractional amount. Zero passes and gives a window that starts
  // now.
  if (!amount.is_number_unsigned()) throw Error("Missing log time amount");
  // Dividing the day keeps a huge amount from overflowing the product below. For hours the bound
  // is 86,400 / 3600 = 24, so 3 passes and gives 10,800 seconds, while 25 fails.
  if (amount.get<std::uint64_t>() > 86'400 / unit->second) throw Error("Log window exceeds 24 hours");
  return amount.get<std::uint64_t>() * unit->second;
}

Task<std::string> run_log_cell(const Call& call, const Json& cell) {
  co_await call.caller.authorize(call.services, call.project, Scope::logs_read);
  Json arguments = {{"sql", cell.at("sql")}};
  const Json range = cell.value("time_range", Json());
  // Every other range is taken as relative: it gets a start, in microseconds, and no end.
  if (range.is_object() && range.value("type", Json()) == "absolute") {
    arguments["iso_timestamp_start"] = range.at("start");
    arguments["iso_timestamp_end"] = range.at("end");
  } else {
    arguments["iso_timestamp_start"] = time_text((unix_seconds() - seconds_of(range)) * 1'000'000);
  }
  co_return co_await query_logs(call.services, call.project, std::move(arguments));
}

Task<std::string> run_database_cell(const Call& call, const Json& cell) {
  const Json database = cell.value("database_identifier", Json());
  if (!database.is_null() && database != "primary" && database != call.project)
    throw Error("Only the primary local database is available");
  // The caller's rights decide, not the SQL: one who may write runs even a plain select with write
  // access.
  const bool writes = !call.caller.read_only && call.caller.credential.grant.allows(Scope::database_write);
  co_await call.caller.authorize(call.services, call.project,
                                 writes ? Scope::database_write : Scope::database_read);
  const Json limit = cell.value("row_limit", Json());
  // A limit of 50 stays 50, 20,000 becomes 10,000, and a missing or negative one gives 1000.
  const size_t most = limit.is_number_unsigned() ? std::min(limit.get<size_t>(), most_rows) : usual_rows;
  auto found = co_await ask(
      call, cell.at("sql"),
      {.access = writes ? Access::write : Access::read_only, .most = result_budget, .most_rows = most});
  // Fewer rows shown than the limit means that the size cut them off. With a limit of 1000, 400
  // shown is an error; 1000 or 0 isn't.
  if (found.record.shown && found.record.shown < most) throw Error(too_long);
  co_return co_await found.text.text();
}

// Its rows, as JSON that nobody reads here.
Task<std::string> run_cell(const Call& call, const Json& cell) {
  const Json type = cell.value("type", Json());
  if (type == "log") return run_log_cell(call, cell);
  if (type == "database") return run_database_cell(call, cell);
  throw Error("Unsupported cell type");
}

// The identifiers that the call names; none for all.
std::optional<std::set<std::string>> chosen(const Call& call) {
  // No list means all cells, but an empty one is an error. The set merges ids named twice.
  if (!call.arguments.contains("cells")) return std::nullopt;
  const auto ids = call.arguments["cells"].get<std::set<std::string>>();
  if (ids.empty()) throw Error("Select at least one query cell");
  return ids;
}

}  // namespace

Task<std::string> run_cells(const Call& call, const Json& notebook) {
  // Comes before any cell runs, since cells may write.
  if (call.text("expected_updated_at") != notebook.value("updated_at", ""))
    throw Error("Notebook changed; get_notebook before running it again");
  const Json& cells = notebook.at("content").at("cells");
  const auto wanted = chosen(call);
  // Pointers into the notebook, which must stay unchanged until the run ends.
  std::vector<const Json*> selected;
  std::set<std::string> known;
  for (const Json& cell : cells) {
    // Markdown cells count as known, so that the end can tell them from ids that don't exist.
    known.insert(cell.at("id"));
    if (cell.value("type", Json()) != "markdown" && (!wanted || wanted->contains(cell.at("id"))))
      selected.push_back(&cell);
  }
  if (selected.empty() || selected.size() > most_cells)
    throw Error("Select between 1 and 50 query cells, by the ids that get_notebook gives");

  std::string entries;
  const auto add = [&](const Json& entry, const std::string& rows = "") {
    entries += (entries.empty() ? "" : ",") + json::to_text(entry);
    // Splices the rows in as text, without parsing them: {"cell_id":"a"} and [1] become
    // {"cell_id":"a","rows":[1]}.
    if (!rows.empty()) entries.replace(entries.size() - 1, 1, ",\"rows\":" + rows + "}");
  };
  std::set<std::string> done;
  size_t budget = result_budget;
  for (const Json* cell : selected) {
    Json entry = {{"cell_id", cell->at("id")}, {"type", cell->value("type", Json())}};
    if (cell->contains("title")) entry["title"] = cell->at("title");
    std::string rows;
    const char* reason = call.gone.raised() ? "run cancelled"
                         : budget == 0      ? "run result budget spent"
                                            : nullptr;
    if (reason) {
      entry.update({{"status", "skipped"}, {"reason", reason}});
    } else {
      try {
        rows = co_await run_cell(call, *cell);
        // If the first cell takes 600,000 of the budget, 400,000 are left; a second with 500,000
        // fails, and setting 0 makes the rest be skipped.
        if (rows.size() > budget) {
          budget = 0;
          throw Error(too_long);
        }
        budget -= rows.size();
        entry["status"] = "success";
      } catch (const Error& error) {
        // Rows too long for the budget are still held here, and add would write them out.
        rows.clear();
        entry.update({{"status", "error"}, {"error", error.message()}});
      }
    }
    done.insert(cell->at("id"));
    add(entry, rows);
  }
  // Ids asked for that never ran get an entry too, so none vanishes silently.
  for (const std::string& id : wanted.value_or(std::set<std::string>()))
    if (!done.contains(id))
      add({{"cell_id", id},
           {"status", "skipped"},
           {"reason", known.contains(id) ? "not a query cell" : "not found in this notebook"}});
  co_return "[" + entries + "]";
}

}  // namespace kivo::mcp
