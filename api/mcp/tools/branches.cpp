/*
 * Stores the tree of branches in one SQLite file, a row for each branch with its parent and its
 * JSON texts. A method holds the mutex just for its own statements, so work that spans several
 * calls needs turn(), which gives a whole family one write lock. expect() notes the history and
 * base that a branch is about to get, and settle() later takes or drops that base by the history
 * that the branch turns out to have.
 */
#include "api/mcp/tools/branches.h"

#include "common/async/blocking.h"
#include "common/error.h"
#include "common/files.h"

namespace kivo::mcp {

// The comma runs private_dir() to its end before the file is opened. save() fills neither column
// with a '{}' default, and settle() reads an empty object as nothing to settle.
Branches::Branches(const std::filesystem::path& folder)
    : database_((files::private_dir(folder), sqlite::open_replaceable(folder / "mcp-branches.sqlite", R"(
          PRAGMA journal_mode=PERSIST;
          PRAGMA synchronous=FULL;
          CREATE TABLE IF NOT EXISTS branches(
            id TEXT PRIMARY KEY, parent TEXT NOT NULL, document TEXT NOT NULL, base TEXT NOT NULL,
            functions TEXT NOT NULL DEFAULT '{}', expected TEXT NOT NULL DEFAULT '{}');)"))) {}

std::optional<std::string> Branches::parent(const std::string& project) {
  Lock lock(mutex_);
  return sqlite::find(database_, "SELECT parent FROM branches WHERE id=?1", project);
}

// Climbs to the project that has no row here: if c comes from b and b from a, all three wait for
// the lock of a. Parents must not form a circle, or the climb would not end.
Task<ReadWriteLock::Guard> Branches::turn(std::string project) {
  co_await blocking([&] {
    while (const auto origin = parent(project)) project = *origin;
  });
  co_return co_await families_.write(project);
}

std::vector<Json> Branches::children(const std::string& project) {
  Lock lock(mutex_);
  SQLite::Statement rows(database_, "SELECT document FROM branches WHERE parent=?1 ORDER BY id");
  rows.bind(1, project);
  std::vector<Json> documents;
  while (rows.executeStep()) documents.push_back(json::parse(rows.getColumn(0).getString()));
  return documents;
}

Json Branches::read(const std::string& column, const std::string& id, const char* missing) {
  Lock lock(mutex_);
  // SQL cannot bind a column's name, so it is joined into the text. Callers have to pass fixed
  // names, not input.
  const auto text = sqlite::find(database_, ("SELECT " + column + " FROM branches WHERE id=?1").c_str(), id);
  if (!text) throw Error(missing);
  return json::parse(*text);
}

Branch Branches::get(const std::string& id) {
  return {read("document", id, "Branch not found"), read("base", id, "Branch not found")};
}

void Branches::save(const Branch& branch) {
  Lock lock(mutex_);
  // On a conflict the parent, functions and expected columns stay as they were, so saving a branch
  // again loses neither its function base nor a pending expectation.
  sqlite::run(
      database_,
      "INSERT INTO branches(id,parent,document,base) VALUES(?1,?2,?3,?4) ON CONFLICT(id) DO UPDATE SET"
      " document=excluded.document,base=excluded.base",
      branch.document.at("id").get<std::string>(),
      branch.document.at("parent_project_ref").get<std::string>(), json::to_text(branch.document),
      json::to_text(branch.base));
}

void Branches::remove(const std::string& id) {
  Lock lock(mutex_);
  sqlite::run(database_, "DELETE FROM branches WHERE id=?1", id);
}

void Branches::tidy(const std::function<bool(const std::string&)>& exists) {
  std::vector<std::string> gone;
  {
    Lock lock(mutex_);
    // Picks the branches without children. If b and its branch c are both gone, this run drops c
    // and a later one drops b.
    SQLite::Statement rows(database_,
                           "SELECT id FROM branches WHERE id NOT IN (SELECT parent FROM branches)");
    while (rows.executeStep())
      if (const std::string id = rows.getColumn(0).getString(); !exists(id)) gone.push_back(id);
  }
  for (const std::string& id : gone) remove(id);
}

Json Branches::function_base(const std::string& id) { return read("functions", id, "Branch not found"); }

void Branches::save_function_base(const std::string& id, const Json& base) {
  Lock lock(mutex_);
  sqlite::run(database_, "UPDATE branches SET functions=?2 WHERE id=?1", id, json::to_text(base));
}

void Branches::expect(const std::string& id, const Json& history, const Json& base) {
  Lock lock(mutex_);
  sqlite::run(database_, "UPDATE branches SET expected=?2 WHERE id=?1", id,
              json::to_text({{"history", history}, {"base", base}}));
}

void Branches::settle(const std::string& id, const Json& history) {
  const Json expected = read("expected", id, "Branch not found");
  if (expected.empty()) return;
  Lock lock(mutex_);
  const bool came = expected.at("history") == history;
  // One statement both clears the expectation and chooses the base, so a kill cannot come between
  // the two.
  sqlite::run(database_,
              "UPDATE branches SET expected='{}',base=CASE WHEN ?2 THEN ?3 ELSE base END WHERE id=?1", id,
              came ? 1 : 0, json::to_text(expected.at("base")));
}

}  // namespace kivo::mcp
