// Blocking work that needn't be waited for once nobody wants its result, as when the application ends.
//
//   co_await abortable_blocking([&](const std::atomic<bool>& unwanted) { while (!unwanted && poll()) {} });
#pragma once

#include <atomic>
#include <memory>

#include "common/async/blocking.h"

namespace kivo {

// Sets `aborted` as soon as the calling task is aborted, until the result is dropped or something else than
// blocking work is awaited.
Task<std::shared_ptr<void>> notice_abortion(std::atomic<bool>& aborted);

// Like blocking(), for an action that looks at its flag from time to time and ends early when it's set.
template <class Action>
Task<std::invoke_result_t<Action&, const std::atomic<bool>&>> abortable_blocking(Action action) {
  std::atomic<bool> unwanted = false;
  const std::shared_ptr<void> notice = co_await notice_abortion(unwanted);
  co_return co_await blocking([&] { return action(unwanted); });
}

}  // namespace kivo
