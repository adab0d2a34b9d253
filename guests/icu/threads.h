// What ICU takes of C++'s threads, for a guest whose processes have one thread each.
#pragma once

#ifdef __cplusplus
#include <mutex>

namespace std {
struct mutex {
  void lock() {}
  void unlock() {}
};
template <class Mutex>
struct lock_guard {
  explicit lock_guard(Mutex &) {}
  ~lock_guard() {}
};
template <class Mutex>
struct unique_lock {
  explicit unique_lock(Mutex &) {}
  ~unique_lock() {}
};
struct condition_variable {
  template <class Lock>
  void wait(Lock &) {}
  template <class Lock, class Condition>
  void wait(Lock &, Condition) {}
  void notify_one() {}
  void notify_all() {}
};
}  // namespace std
#endif
