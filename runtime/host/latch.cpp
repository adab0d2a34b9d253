#include "runtime/host/latch.h"

#include <fcntl.h>
#include <sys/socket.h>

#include <utility>

namespace kivo::host {

Latch::Latch() {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends))
    throw Error::system("cannot make a wake channel");
  wake_read_ = Fd(ends[0]);
  wake_write_ = Fd(ends[1]);
}

void Latch::set(Outcome outcome) {
  {
    Lock lock(lock_);
    if (done()) return;
    outcome_ = std::move(outcome);
    done_.store(true, std::memory_order_release);
  }
  changed_.notify_all();
  wake();
}

Outcome Latch::take_outcome() {
  wait_done();
  Lock lock(lock_);
  if (!outcome_) throw Error("the outcome is taken once, by join");
  return *std::exchange(outcome_, std::nullopt);
}

void Latch::wait_done() {
  Lock lock(lock_);
  while (!done()) changed_.wait(lock);
}

void Latch::interrupt() {
  {
    Lock lock(lock_);
    if (!interrupted_.exchange(true)) wake();
  }
  changed_.notify_all();
}

bool Latch::wait_for(std::chrono::nanoseconds time) {
  // Beyond a century the clock would overflow.
  const auto end = std::chrono::steady_clock::now() +
                   std::min<std::chrono::nanoseconds>(time, std::chrono::hours(24 * 36500));
  {
    Lock lock(lock_);
    while (!done() && !interrupted_ && changed_.wait_until(lock, end)) {
    }
  }
  return take_interrupt();
}

bool Latch::take_interrupt() {
  if (!interrupted_) return false;
  Lock lock(lock_);  // the flag and what lies in the channel change together
  if (!interrupted_.exchange(false)) return false;
  if (!done()) drain();
  return true;
}

void Latch::wake() {
  // A full channel is readable already.
  (void)::send(wake_write_.get(), "\1", 1, MSG_NOSIGNAL);
}

// Never after the outcome: what set() wrote stays, and ends every later wait.
void Latch::drain() {
  char bytes[64];
  while (::read(wake_read_.get(), bytes, sizeof bytes) > 0) {
  }
}

}  // namespace kivo::host
