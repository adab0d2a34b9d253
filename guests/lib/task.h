// Coroutines of a service, which run on one thread.
//
//   Task<int> answer() { co_return 42; }
//   int value = co_await answer();
//
// A task begins when it is awaited, and has to be: one that is dropped before does nothing. To let one go on
// beside its caller, start() it (loop.h). A coroutine's parameters must outlive it: take values, or
// references to what surely lasts. The same holds for what a lambda captures.
#pragma once

#include <coroutine>
#include <cstdlib>
#include <optional>
#include <utility>

namespace kivo::guests {

template <class T = void>
class Task;

// Goes on with what waits, once those that run now have come to a wait themselves.
void resume_soon(std::coroutine_handle<> waiting);

namespace detail {

struct Promise {
  std::coroutine_handle<> waiting;  // for the end

  struct End {
    bool await_ready() noexcept { return false; }
    template <class P>
    void await_suspend(std::coroutine_handle<P> ended) noexcept {
      if (ended.promise().waiting) resume_soon(ended.promise().waiting);
    }
    void await_resume() noexcept {}
  };
  std::suspend_always initial_suspend() noexcept { return {}; }
  End final_suspend() noexcept { return {}; }
  void unhandled_exception() noexcept { std::abort(); }
};

template <class T>
struct ValuePromise : Promise {
  std::optional<T> value;
  Task<T> get_return_object();
  template <class U>
  void return_value(U&& given) {
    value.emplace(std::forward<U>(given));
  }
  T take() { return std::move(*value); }
};

template <>
struct ValuePromise<void> : Promise {
  Task<void> get_return_object();
  void return_void() noexcept {}
  void take() {}
};

}  // namespace detail

template <class T>
class [[nodiscard]] Task {
 public:
  using promise_type = detail::ValuePromise<T>;
  using Handle = std::coroutine_handle<promise_type>;

  explicit Task(Handle handle) : handle_(handle) {}
  Task(Task&& other) noexcept : handle_(std::exchange(other.handle_, {})) {}
  Task& operator=(Task&&) = delete;
  ~Task() {
    if (handle_) handle_.destroy();
  }

  // Runs it here, until it has to wait.
  bool await_ready() {
    handle_.resume();
    return handle_.done();
  }
  void await_suspend(std::coroutine_handle<> caller) { handle_.promise().waiting = caller; }
  T await_resume() { return handle_.promise().take(); }

 private:
  Handle handle_;
};

template <class T>
Task<T> detail::ValuePromise<T>::get_return_object() {
  return Task<T>(std::coroutine_handle<ValuePromise<T>>::from_promise(*this));
}
inline Task<void> detail::ValuePromise<void>::get_return_object() {
  return Task<void>(std::coroutine_handle<ValuePromise<void>>::from_promise(*this));
}

}  // namespace kivo::guests
