// Where credentials and authorizations are kept: `mcp-credentials.sqlite`.
#pragma once

#include <filesystem>
#include <type_traits>

#include "common/mutex.h"
#include "common/sqlite.h"

namespace kivo::oauth {

// All functions of this room that take a database run within transaction().
class Store {
 public:
  explicit Store(const std::filesystem::path& folder);

  // Runs `action` alone and as a whole: when it throws, nothing of it has happened. Waits for the disk, so
  // call it on the blocking pool.
  //
  //   Issued issued = store.transaction([&](auto& database) { return issue(database, label, grant, expiry);
  //   });
  template <class Action>
  auto transaction(Action action) {
    Lock lock(mutex_);
    SQLite::Transaction transaction(database_);
    if constexpr (std::is_void_v<decltype(action(database_))>) {
      action(database_);
      transaction.commit();
    } else {
      auto result = action(database_);
      transaction.commit();
      return result;
    }
  }

 private:
  Mutex mutex_;
  SQLite::Database database_ GUARDED_BY(mutex_);
};

}  // namespace kivo::oauth
