// How a guest ended, for the one who waits for it; and the means to wake its threads
// while they wait inside the host.
#pragma once

#include <atomic>
#include <optional>

#include "common/error.h"
#include "common/fd.h"
#include "common/mutex.h"

namespace kivo::host {

// An exit status, or what went wrong.
struct Outcome {
  int32_t status = 0;
  std::optional<Error> error = {};
};

class Latch {
 public:
  Latch();  // throws an Error

  // Publishes the outcome. The first one counts, any later one is dropped.
  void set(Outcome outcome);

  // Set for good by the first outcome. From then on no host function returns to the guest.
  bool done() const { return done_.load(std::memory_order_acquire); }

  Outcome take_outcome();  // waits for it; to be called once
  void wait_done();

  // Wakes those who wait, without an outcome. One of them finds out and clears it.
  void interrupt();

  // Sleeps until the time has passed, the outcome is set or the latch is interrupted:
  // true for the last of these, which it clears.
  bool wait_for(std::chrono::nanoseconds time);

  // Clears an interruption, and says whether there was one.
  bool take_interrupt();

  // Readable while the latch is done or interrupted: to be polled beside what a guest
  // waits for.
  int wake_channel() const { return wake_read_.get(); }

 private:
  void wake();
  void drain();

  Mutex lock_;
  ConditionVariable changed_;
  std::optional<Outcome> outcome_ GUARDED_BY(lock_);
  std::atomic<bool> done_ = false, interrupted_ = false;
  Fd wake_read_, wake_write_;
};

}  // namespace kivo::host
