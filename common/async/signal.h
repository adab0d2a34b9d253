// Telling tasks that it is time to stop, and waits that end.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <stop_token>

#include "common/async/task.h"

namespace kivo {

// Raised once and for good, by any thread: "stop", "cancelled", "the client has gone". Copies are the same
// signal.
//
//   Signal stop;
//   while (!stop.raised()) co_await until(stop, next_job());
class Signal {
 public:
  void raise() { source_.request_stop(); }
  bool raised() const { return source_.stop_requested(); }
  Task<> wait() const;

  // Calls `action` once: when the signal is raised, by the thread that raises it, or at once if it has been.
  // Dropping the result takes the action back; if it runs just then on another thread, that waits for its
  // end.
  [[nodiscard]] std::shared_ptr<void> on_raise(std::function<void()> action) const;

 private:
  std::stop_source source_;
};

// Awaits `task`, but aborts it when `stop` is raised: Error "Cancelled" with code "cancelled".
template <class T>
Task<T> until(Signal stop, Task<T> task);

// Awaits `task`, but aborts it after `limit`: Error "Timed out" with code "timed_out".
template <class T>
Task<T> at_most(Duration limit, Task<T> task);

// The time in which the machine sleeps doesn't count.
Task<> sleep_for(Duration time);

// until() and at_most() for tasks without result; either may be absent.
Task<> abort_when(std::optional<Signal> stop, std::optional<Duration> limit, Task<> task);

template <class T>
Task<T> until(Signal stop, Task<T> task) {
  if constexpr (std::is_void_v<T>) {
    co_await abort_when(std::move(stop), std::nullopt, std::move(task));
  } else {
    std::optional<T> result;
    co_await abort_when(std::move(stop), std::nullopt, store(std::move(task), result));
    co_return std::move(*result);
  }
}

template <class T>
Task<T> at_most(Duration limit, Task<T> task) {
  if constexpr (std::is_void_v<T>) {
    co_await abort_when(std::nullopt, limit, std::move(task));
  } else {
    std::optional<T> result;
    co_await abort_when(std::nullopt, limit, store(std::move(task), result));
    co_return std::move(*result);
  }
}

}  // namespace kivo
