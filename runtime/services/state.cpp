/*
 * Lets requests and the owner of a service meet under one mutex. A request enters through use(),
 * which counts it, asks for a wake if need be and sleeps until change() notifies it; its Hold ends
 * in leave(). Both callbacks are called with the mutex unlocked, so they may call back into the
 * state.
 */
#include "runtime/services/state.h"

#include <utility>

#include "common/error.h"
#include "runtime/services/say.h"

namespace kivo::services {

Deadline earliest(std::initializer_list<Deadline> deadlines) {
  // An empty deadline means never and is passed over; if all are empty, so is the result.
  Deadline first;
  for (const Deadline& deadline : deadlines)
    if (deadline && (!first || *deadline < *first)) first = deadline;
  return first;
}

std::shared_ptr<ServiceState> ServiceState::make(std::string name, Action wake, Action release) {
  return std::shared_ptr<ServiceState>(
      new ServiceState(std::move(name), std::move(wake), std::move(release)));
}

ServiceState::ServiceState(std::string name, Action wake, Action release)
    : name_(std::move(name)), wake_(std::move(wake)), release_(std::move(release)) {}

Status ServiceState::status() const {
  Lock lock(mutex_);
  return status_;
}

void ServiceState::set_status(Status status) {
  Lock lock(mutex_);
  if (status_ == Status::Closed) return;
  // Idleness counts from the waking, or a service that slept for long would be due to sleep at
  // once.
  if (status == Status::Awake) last_activity_ = Clock::now();
  change(status);
}

void ServiceState::fail_start() {
  Lock lock(mutex_);
  if (status_ == Status::Closed) return;
  // Waiters in use() compare this with the count they began with, so those already there are
  // refused and later ones are not.
  ++failures_;
  // change() keeps the request when the service was Asleep already, and then nobody could wake it
  // again.
  wake_requested_ = false;
  change(Status::Asleep);
}

bool ServiceState::in_use() const {
  Lock lock(mutex_);
  // Remembers that the owner was told of a use, so that leave() calls release_ when the last one
  // ends.
  owner_waits_ |= open_ != 0;
  return open_ != 0;
}

Deadline ServiceState::idle_deadline(Clock::duration limit) const {
  Lock lock(mutex_);
  owner_waits_ |= open_ != 0;
  if (status_ != Status::Awake || open_ != 0) return std::nullopt;
  return last_activity_ + limit;
}

bool ServiceState::try_sleep(Clock::duration limit, Status next) {
  Lock lock(mutex_);
  owner_waits_ |= open_ != 0;
  // Check and change share one lock, so no request can slip in between.
  if (status_ != Status::Awake || open_ != 0 || Clock::now() - last_activity_ < limit) return false;
  change(next);
  return true;
}

std::optional<Hold> ServiceState::try_hold() {
  Lock lock(mutex_);
  if (status_ != Status::Awake) return std::nullopt;
  return enter();
}

Hold ServiceState::enter() {
  ++open_;
  return Hold(shared_from_this());
}

Task<Hold> ServiceState::use() {
  std::optional<Hold> hold;  // ends after the lock, which its end takes
  Lock lock(mutex_);
  hold = enter();
  const unsigned failures = failures_;
  bool announced = false;
  // Each branch that unlocks goes round again, since the status may have changed meanwhile.
  while (failures == failures_ && status_ != Status::Closed) {
    if (status_ == Status::Awake) co_return std::move(*hold);
    if (status_ == Status::Stopping && !std::exchange(announced, true)) {
      lock.unlock();
      say("a request waits for the " + name_ + " to finish stopping, then starts it");
      lock.lock();
    } else if ((status_ == Status::Asleep || status_ == Status::Sleeping) &&
               !std::exchange(wake_requested_, true)) {
      lock.unlock();
      wake_();
      lock.lock();
    } else {
      co_await changed_.wait(lock);
    }
  }
  throw Error("the " + name_ + " is not available", "service_unavailable");
}

void ServiceState::change(Status status) {
  // A wake request holds only while the status stays the same, so one request calls wake_ for each
  // sleep.
  wake_requested_ = wake_requested_ && status == status_;
  status_ = status;
  changed_.notify_all();
}

void ServiceState::leave() {
  {
    Lock lock(mutex_);
    if (--open_ != 0) return;
    last_activity_ = Clock::now();
    if (!std::exchange(owner_waits_, false)) return;
  }
  if (release_) release_();
}

Hold::~Hold() {
  if (state_) state_->leave();
}

std::optional<std::vector<Hold>> try_hold(const WakeSet& services) {
  std::vector<Hold> holds;
  for (const auto& service : services) {
    auto hold = service->try_hold();
    // Returning here drops the holds already taken.
    if (!hold) return std::nullopt;
    holds.push_back(std::move(*hold));
  }
  return holds;
}

Task<std::vector<Hold>> use(WakeSet services) {
  std::vector<Hold> holds;
  for (const auto& service : services) holds.push_back(co_await service->use());
  co_return holds;
}

}  // namespace kivo::services
