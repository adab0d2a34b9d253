/*
 * Repeats a termination record into the guest's pipe from one detached thread. Registration and
 * request each try to start it, and whichever comes second succeeds. The lock covers the choice of
 * pipe, but not writing or waiting.
 */
#include "runtime/host/signals.h"

#include <unistd.h>

#include <cerrno>
#include <chrono>

#include "common/thread.h"

namespace kivo::host {
namespace {

constexpr int32_t terminate = 15;
constexpr std::chrono::milliseconds pause(500);

// False when nobody will ever read it.
bool write_record(Descriptor& pipe) {
  // A full pipe still has a reader, so it counts as written.
  return write(pipe.host(), &terminate, sizeof terminate) >= 0 || errno == EAGAIN || errno == EINTR;
}

bool same(const std::weak_ptr<Descriptor>& one, const std::weak_ptr<Descriptor>& other) {
  // Compares ownership, which also tells expired pointers apart; an expired pipe differs from none
  // at all.
  return !one.owner_before(other) && !other.owner_before(one);
}

}  // namespace

void Signals::register_pipe(const std::shared_ptr<Descriptor>& write_end) {
  Lock lock(lock_);
  pipe_ = write_end;
  start_thread();
}

void Signals::request_termination() {
  Lock lock(lock_);
  terminating_ = true;
  start_thread();
}

void Signals::start_thread() {
  if (running_ || !terminating_ || same(pipe_, {})) return;
  Thread("signals", [self = shared_from_this()] { self->repeat(); }).detach();
  // Set last, so a thread that failed to start can be tried again.
  running_ = true;
}

void Signals::repeat() {
  while (!finished_->done()) {
    std::weak_ptr<Descriptor> tried;
    {
      Lock lock(lock_);
      tried = pipe_;
    }
    auto pipe = tried.lock();
    bool written = pipe && write_record(*pipe);
    pipe.reset();  // the guest alone decides how long it stays open
    if (written) {
      finished_->wait_for(pause);
      continue;
    }
    Lock lock(lock_);
    // A pipe registered while running_ was true started no thread, so this one must go on with it.
    if (!same(pipe_, tried)) continue;  // another one was registered meanwhile
    pipe_.reset();
    running_ = false;
    return;
  }
}

}  // namespace kivo::host
