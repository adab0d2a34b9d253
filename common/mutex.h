// Locks that the compiler checks. A member says which one guards it, a function which one its caller holds:
//
//   void add_locked() REQUIRES(mutex_);
//
//   Mutex mutex_;
//   int count_ GUARDED_BY(mutex_) = 0;
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <shared_mutex>

#define GUARDED_BY(mutex) __attribute__((guarded_by(mutex)))
#define REQUIRES(mutex) __attribute__((requires_capability(mutex)))
#define REQUIRES_SHARED(mutex) __attribute__((requires_shared_capability(mutex)))

namespace kivo {

class __attribute__((capability("mutex"))) Mutex {
  friend class Lock;
  std::mutex mutex_;
};

// Holds a mutex until its end, but for where it is unlocked on the way.
class __attribute__((scoped_lockable)) Lock {
 public:
  explicit Lock(Mutex& mutex) __attribute__((acquire_capability(mutex))) : lock_(mutex.mutex_) {}
  ~Lock() __attribute__((release_capability())) {}
  void lock() __attribute__((acquire_capability())) { lock_.lock(); }
  void unlock() __attribute__((release_capability())) { lock_.unlock(); }

 private:
  friend class Condition;  // for tasks
  friend class ConditionVariable;
  std::unique_lock<std::mutex> lock_;
};

// Waits for what others change under the mutex. Wakes for no reason, too, so it's asked for in a loop:
//
//   while (queue_.empty()) changed_.wait(lock);
class ConditionVariable {
 public:
  void wait(Lock& lock) { changed_.wait(lock.lock_); }
  // False once the time is over.
  bool wait_until(Lock& lock, std::chrono::steady_clock::time_point time) {
    return changed_.wait_until(lock.lock_, time) == std::cv_status::no_timeout;
  }
  void notify_one() { changed_.notify_one(); }
  void notify_all() { changed_.notify_all(); }

 private:
  std::condition_variable changed_;
};

// For many readers or one writer.
class __attribute__((capability("mutex"))) SharedMutex {
  friend class ReadLock;
  friend class WriteLock;
  std::shared_mutex mutex_;
};

class __attribute__((scoped_lockable)) ReadLock {
 public:
  explicit ReadLock(SharedMutex& mutex) __attribute__((acquire_shared_capability(mutex)))
      : lock_(mutex.mutex_) {}
  ~ReadLock() __attribute__((release_capability())) {}

 private:
  std::shared_lock<std::shared_mutex> lock_;
};

class __attribute__((scoped_lockable)) WriteLock {
 public:
  explicit WriteLock(SharedMutex& mutex) __attribute__((acquire_capability(mutex))) : lock_(mutex.mutex_) {}
  ~WriteLock() __attribute__((release_capability())) {}

 private:
  std::unique_lock<std::shared_mutex> lock_;
};

}  // namespace kivo
