// Which projects are branches of which others, and what they began with.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "common/async/lock.h"
#include "common/json.h"
#include "common/mutex.h"
#include "common/sqlite.h"

namespace kivo::mcp {

// A branch's document is what assistants see. Its base is the part of its history that it has from its
// parent.
struct Branch {
  Json document, base;
};

class Branches {
 public:
  // Keeps `mcp-branches.sqlite` in the folder.
  explicit Branches(const std::filesystem::path& folder);

  // The project that this one was branched from; none for one that stands by itself.
  std::optional<std::string> parent(const std::string& project);
  std::vector<Json> children(const std::string& project);  // their documents

  Branch get(const std::string& id);  // throws "Branch not found"
  void save(const Branch& branch);
  void remove(const std::string& id);

  // Forgets those whose projects are gone, as after a kill, but for those that others were branched from.
  void tidy(const std::function<bool(const std::string& project)>& exists);

  // The versions of functions that both had last, by name.
  Json function_base(const std::string& id);
  void save_function_base(const std::string& id, const Json& base);

  // A database that the branch is about to get, and its base then. Whether it got it shows in its history.
  void expect(const std::string& id, const Json& history, const Json& base);
  void settle(const std::string& id, const Json& history);  // the one that it has

  // The branches of one project, with theirs, change one after another. Whoever has this asks for the turns
  // of projects afterwards.
  Task<ReadWriteLock::Guard> turn(std::string project);

 private:
  Json read(const std::string& column, const std::string& id, const char* missing);
  Mutex mutex_;
  SQLite::Database database_ GUARDED_BY(mutex_);
  NamedLocks families_;  // by the project that all were branched from
};

}  // namespace kivo::mcp
