#include "service/mcp/tools/branches.h"

#include "common/files.h"

namespace kivo::mcp {

Branches::Branches(const std::filesystem::path& folder)
    : database_((files::private_dir(folder), sqlite::open_replaceable(folder / "mcp-branches.sqlite", R"(
          PRAGMA journal_mode=PERSIST;
          PRAGMA synchronous=FULL;
          CREATE TABLE IF NOT EXISTS branches(
            id TEXT PRIMARY KEY, parent TEXT NOT NULL, document TEXT NOT NULL, base TEXT NOT NULL,
            functions TEXT NOT NULL DEFAULT '{}');)"))) {
  // Older stores know nothing of functions.
  if (!sqlite::find(database_, "SELECT name FROM pragma_table_info('branches') WHERE name='functions'"))
    database_.exec("ALTER TABLE branches ADD COLUMN functions TEXT NOT NULL DEFAULT '{}'");
}

std::optional<std::string> Branches::parent(const std::string& project) {
  std::lock_guard lock(mutex_);
  return sqlite::find(database_, "SELECT parent FROM branches WHERE id=?1", project);
}

}  // namespace kivo::mcp
