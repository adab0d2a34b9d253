// One task that waits until another, on any thread, wakes it. What the locks and signals are made of.
#pragma once

#include <boost/asio/steady_timer.hpp>
#include <memory>

#include "common/async/task.h"

namespace kivo {

class Waiter : public std::enable_shared_from_this<Waiter> {
 public:
  // Belongs to a task on `executor`'s thread.
  explicit Waiter(const Executor& executor)
      : timer_(executor, boost::asio::steady_timer::time_point::max()) {}

  // Returns once wake() has been called, be it before or after; throws when the task is aborted.
  Task<> wait();
  void wake();

 private:
  boost::asio::steady_timer timer_;
  bool woken_ = false;  // seen by the waiting thread only
};

}  // namespace kivo
