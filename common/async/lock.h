// Locks that a task may hold while it waits for something else.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "common/async/task.h"
#include "common/mutex.h"

namespace kivo {

class Waiter;

// Many readers or one writer, in the order in which they came: nobody waits for ever.
// Not recursive, for readers neither: a writer may stand between.
//
//   auto guard = co_await organizations.read();
class ReadWriteLock {
 public:
  // Holds the lock until it is dropped, on whatever thread that is. Empty when made by default or moved from.
  class Guard {
   public:
    Guard() = default;
    void release() { held_.reset(); }
    explicit operator bool() const { return held_ != nullptr; }

   private:
    friend class ReadWriteLock;
    std::shared_ptr<void> held_;
  };

  ReadWriteLock();
  Task<Guard> read();
  Task<Guard> write();

 private:
  friend class NamedLocks;
  struct State;
  std::shared_ptr<State> state_;
};

// Such a lock for each name, as long as anybody uses it.
class NamedLocks {
 public:
  Task<ReadWriteLock::Guard> read(const std::string& name);
  Task<ReadWriteLock::Guard> write(const std::string& name);

 private:
  std::shared_ptr<ReadWriteLock::State> find(const std::string& name);

  Mutex mutex_;
  std::map<std::string, std::weak_ptr<ReadWriteLock::State>> locks_ GUARDED_BY(mutex_);
};

// A condition variable for tasks, used with an ordinary mutex that guards the condition:
//
//   Condition changed_ GUARDED_BY(mutex_);
//   …
//   Lock lock(mutex_);
//   while (status_ == Status::waking) co_await changed_.wait(lock);
class Condition {
 public:
  // Unlocks while it waits, and has the lock again when it returns or throws.
  Task<> wait(Lock& lock);

  // From any thread, with the mutex held.
  void notify_all();

 private:
  std::vector<std::shared_ptr<Waiter>> waiters_;
};

}  // namespace kivo
