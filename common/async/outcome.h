#pragma once

#include <optional>

#include "common/async/task.h"
#include "common/error.h"

namespace kivo {

// Awaits the task and gives the error that ended it, if one did. For work that has to be awaited after a
// failure: a catch block can't await.
//
//   if (auto failure = co_await outcome(start(project))) {
//     co_await stop(project);
//     throw *failure;
//   }
inline Task<std::optional<Error>> outcome(Task<> task) {
  try {
    co_await std::move(task);
  } catch (...) {
    co_return Error::current();
  }
  co_return std::nullopt;
}

}  // namespace kivo
