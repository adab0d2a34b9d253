// The record of long actions: starting a project, deleting one, and the like.
//
// Whoever asks for an action chooses a key for it, which becomes its identifier. Asking
// again with the same key never runs the action again, not even after a crash.
#pragma once

#include <SQLiteCpp/Database.h>

#include <exception>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/error.h"
#include "common/json.h"
#include "common/mutex.h"

namespace kivo::operations {

// By which others tell failures around functions apart: "addon_required", "revision_conflict" and the like.
std::string_view error_code(const Error& failure);

// Each call waits for the disk: make them on the blocking pool.
class Operations {
 public:
  // Keeps `operations.sqlite` in the folder, and the key of its fingerprints. What was under
  // way when the last run ended is recorded as interrupted.
  explicit Operations(const std::filesystem::path& folder);

  // True when this very request was accepted before: then don't start it again. Throws when
  // the key was used for another request, and when too much is recorded already.
  bool accept(const std::string& key, const std::string& kind, const std::optional<std::string>& project,
              const Json& request);

  // What the action does now. Means nothing once it has ended.
  void phase(const std::string& id, const std::string& name);

  // The end of an action, with its result or with the error that ended it.
  void complete(const std::string& id, const Json& result);
  void fail(const std::string& id, std::exception_ptr error);

  // Documents with the members id, kind, projectId, status ("pending", "running", "complete",
  // "failed", "interrupted"), phase, createdAt and updatedAt; then result and error.
  Json get(const std::string& id);
  std::vector<Json> list(const std::string& kind = "");  // the newest 100, newest first; without long results

  std::map<std::string, std::uint64_t> counts();  // by status

 private:
  void finish(const std::string& id, const char* status, const Json& result, const Json& error,
              const Json& code);

  std::string key_;
  Mutex mutex_;
  SQLite::Database store_ GUARDED_BY(mutex_);
};

}  // namespace kivo::operations
