// Signals that reach a guest through a pipe of its own.
#pragma once

#include <memory>

#include "common/mutex.h"
#include "runtime/host/descriptor.h"
#include "runtime/host/latch.h"

namespace kivo::host {

// Once a guest has been asked to end and has registered a pipe, in either order, a
// thread writes a termination record there every half second until the guest is done.
class Signals : public std::enable_shared_from_this<Signals> {
 public:
  explicit Signals(std::shared_ptr<Latch> finished) : finished_(std::move(finished)) {}

  // Both throw an Error if the thread can't start.
  void register_pipe(const std::shared_ptr<Descriptor>& write_end);
  void request_termination();

 private:
  void start_thread() REQUIRES(lock_);
  void repeat();  // its body

  const std::shared_ptr<Latch> finished_;
  Mutex lock_;
  std::weak_ptr<Descriptor> pipe_ GUARDED_BY(lock_);
  bool terminating_ GUARDED_BY(lock_) = false, running_ GUARDED_BY(lock_) = false;
};

}  // namespace kivo::host
