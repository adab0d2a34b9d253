// Threads that run tasks, and tasks that run in the background.
//
//   Loops loops;
//   runtime.run(serve(settings));  // from main(): waits for the result
//
//   Tasks tasks;
//   tasks.start(runtime.next(), "sweep transfers", sweep(app));
//   co_await tasks.stop(10s);
#pragma once

#include <cstddef>
#include <memory>
#include <string>

#include "common/async/task.h"

namespace kivo {

// One event loop per thread: what a task keeps to itself needs no lock; objects that tasks of several
// threads share protect themselves.
class Loops {
 public:
  explicit Loops(unsigned threads = 0,
                 const std::string& name = "async");  // 0: as many as the machine has cores
  ~Loops();                                           // drops what still runs, where it waits

  // The threads take turns.
  Executor next();
  Executor thread(std::size_t index) const;
  std::size_t size() const;

  // Runs `task` and waits for its result or its exception. Not to be called from a task.
  template <class T>
  T run(Task<T> task);

 private:
  void run_blocking(Task<> task);
  struct Threads;
  std::unique_ptr<Threads> threads_;
};

// Background tasks of one owner. An exception that ends a task is printed with the task's name, never
// lost, and ends no other.
class Tasks {
 public:
  Tasks();
  ~Tasks();  // aborts what still runs, without waiting: where tasks use their owner, stop() first

  void start(Executor where, std::string name, Task<> task);
  std::size_t running() const;

  // Waits until all have ended.
  Task<> join();

  // Gives them `grace` to end by themselves, then aborts the rest: what they wait for throws, so that
  // they clean up and end. Returns when all have ended.
  Task<> stop(Duration grace = {});

  // Aborts all, from any thread, without waiting.
  void abort();

 private:
  struct State;
  std::shared_ptr<State> state_;
};

template <class T>
T Loops::run(Task<T> task) {
  if constexpr (std::is_void_v<T>) {
    run_blocking(std::move(task));
  } else {
    std::optional<T> result;
    run_blocking(store(std::move(task), result));
    return std::move(*result);
  }
}

}  // namespace kivo
