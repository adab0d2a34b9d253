// A thread for what has to reach the disk in the order in which it was asked for, while nobody else waits.
//
//   Writer writer("registry");
//   co_await writer.run([&] { store.exec("UPDATE …"); });
#pragma once

#include <deque>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "common/async/signal.h"
#include "common/mutex.h"
#include "common/thread.h"

namespace kivo {

class Writer {
 public:
  explicit Writer(const std::string& name);
  ~Writer();  // does first what it was given

  // Takes the action into its queue at once, whether or not anybody awaits the task, which then gives the
  // result or the exception. Who has begun to wait isn't aborted before that is known.
  template <class Action>
  Task<std::invoke_result_t<Action&>> run(Action action);

 private:
  template <class Result>
  struct Job {
    std::conditional_t<std::is_void_v<Result>, std::monostate, std::optional<Result>> result;
    std::exception_ptr error;
    Signal done;
  };

  template <class Result>
  static Task<Result> finish(std::shared_ptr<Job<Result>> job);
  static Task<> settle(Signal done);

  void push(std::function<void()> work);
  void serve();

  Mutex mutex_;
  ConditionVariable changed_;
  std::deque<std::function<void()>> queue_ GUARDED_BY(mutex_);
  bool closing_ GUARDED_BY(mutex_) = false;
  Thread thread_;
};

template <class Action>
Task<std::invoke_result_t<Action&>> Writer::run(Action action) {
  using Result = std::invoke_result_t<Action&>;
  auto job = std::make_shared<Job<Result>>();
  push([job, action = std::make_shared<Action>(std::move(action))] {
    try {
      if constexpr (std::is_void_v<Result>)
        (*action)();
      else
        job->result.emplace((*action)());
    } catch (...) {
      job->error = std::current_exception();
    }
    job->done.raise();
  });
  return finish(std::move(job));
}

template <class Result>
Task<Result> Writer::finish(std::shared_ptr<Job<Result>> job) {
  co_await settle(job->done);
  if (job->error) std::rethrow_exception(job->error);
  if constexpr (!std::is_void_v<Result>) co_return std::move(*job->result);
}

}  // namespace kivo
