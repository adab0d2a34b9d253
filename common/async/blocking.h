// Work that would hold up an event loop: files, SQLite, hashing.
//
//   auto projects = co_await blocking([store] { return store->list(); });
#pragma once

#include <exception>
#include <functional>
#include <optional>

#include "common/async/task.h"

namespace kivo {

// Runs `action` on a thread kept for such work and gives its result or its exception. It can't be aborted:
// even a cancelled task waits for the end, so references into the task are safe.
template <class Action>
Task<std::invoke_result_t<Action&>> blocking(Action action);

// Lets a blocking thread run `work`; returns when that is done. `work` must not throw.
Task<> run_on_blocking_thread(std::function<void()> work);

template <class Action>
Task<std::invoke_result_t<Action&>> blocking(Action action) {
  using Result = std::invoke_result_t<Action&>;
  std::exception_ptr error;
  if constexpr (std::is_void_v<Result>) {
    co_await run_on_blocking_thread([&] {
      try {
        action();
      } catch (...) {
        error = std::current_exception();
      }
    });
    if (error) std::rethrow_exception(error);
  } else {
    std::optional<Result> result;
    co_await run_on_blocking_thread([&] {
      try {
        result.emplace(action());
      } catch (...) {
        error = std::current_exception();
      }
    });
    if (error) std::rethrow_exception(error);
    co_return std::move(*result);
  }
}

}  // namespace kivo
