// Asynchronous functions.
//
//   Task<int> answer() { co_return 42; }
//   int value = co_await answer();
//
// A task begins when it is awaited or started (runtime.h) and stays on the thread where it began.
// It may outlive the expression that made it: give it values, or references that surely last longer.
// That holds for lambdas too: one that is a coroutine must live until the coroutine ends, captures and all.
#pragma once

#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/awaitable.hpp>
#include <chrono>
#include <optional>
#include <utility>

namespace kivo {

template <class T = void>
using Task = boost::asio::awaitable<T>;

// Names the thread where a task runs. `co_await boost::asio::this_coro::executor` gives one's own.
using Executor = boost::asio::any_io_executor;

using Duration = std::chrono::steady_clock::duration;

// A task without result that leaves the one of `task` in `result`.
template <class T>
Task<> store(Task<T> task, std::optional<T>& result) {
  result.emplace(co_await std::move(task));
}

}  // namespace kivo
