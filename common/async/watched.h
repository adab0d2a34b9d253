// Long work that ends early when whoever wanted it no longer does, or no longer may.
#pragma once

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <functional>

#include "common/async/outcome.h"
#include "common/async/signal.h"

namespace kivo {

// Throws when the work must not go on: "operation_cancelled" and the like.
using Checkpoint = std::function<Task<>()>;

// Awaits the task, but aborts it as soon as the check throws, which is asked ten times a second.
inline Task<> watched(const Checkpoint& check, Task<> task) {
  using namespace boost::asio::experimental::awaitable_operators;
  using namespace std::chrono_literals;
  const auto refusal = [](const Checkpoint& check) -> Task<std::optional<Error>> {
    try {
      for (;; co_await sleep_for(100ms)) co_await check();
    } catch (...) {  // also what a check throws that is no coroutine
      co_return Error::current();
    }
  };
  const auto first = co_await (outcome(std::move(task)) || refusal(check));
  const std::optional<Error> failure = std::visit([](const auto& each) { return each; }, first);
  if (failure) throw *failure;
}

}  // namespace kivo
