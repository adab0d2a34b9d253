// What all threads may know about one service: whether it is awake, how many use it, and since when
// nobody does. The owner starts and stops the service and says so here; a request asks here to use it:
//
//   Hold hold = co_await state->use();  // wakes the service if it sleeps
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/async/lock.h"
#include "common/async/task.h"
#include "common/clock.h"
#include "common/mutex.h"

namespace kivo::services {

using Clock = AwakeClock;
using Deadline = std::optional<Clock::time_point>;  // none: never

// The first of them.
Deadline earliest(std::initializer_list<Deadline> deadlines);

enum class Status : std::uint8_t {
  Awake,
  Waking,
  Stopping,  // its guest is ending; requests wait for that, then wake it again
  Sleeping,  // its guest is saving itself; a request calls that off
  Asleep,
  Closed,  // for good: requests are refused
};

class ServiceState;

// One use of a service. It keeps an awake service from being stopped for idleness.
class Hold {
 public:
  Hold(Hold&&) = default;
  Hold& operator=(Hold&& other) noexcept {
    state_.swap(other.state_);
    return *this;
  }
  ~Hold();

 private:
  friend class ServiceState;
  explicit Hold(std::shared_ptr<ServiceState> state) : state_(std::move(state)) {}

  std::shared_ptr<ServiceState> state_;  // empty once moved from
};

// Any thread may call anything here.
class ServiceState : public std::enable_shared_from_this<ServiceState> {
 public:
  // `wake` is called by the first request that finds the service asleep, `release` when the last use has
  // ended, unless the owner hasn't asked since the one before: on the thread of that request, and without any
  // lock.
  using Action = std::function<void()>;
  static std::shared_ptr<ServiceState> make(std::string name, Action wake, Action release = {});

  const std::string& name() const { return name_; }
  Status status() const;

  // --- For the owner ---

  // Nothing changes a closed state again.
  void set_status(Status status);

  // Refuses those who wait for this start. The next request wakes the service again.
  void fail_start();

  bool in_use() const;

  // When the service will have been unused for `limit`; none while it is in use or not awake.
  Deadline idle_deadline(Clock::duration limit) const;

  // Goes on to `next` if the service is awake and has been unused for `limit`.
  bool try_sleep(Clock::duration limit, Status next);

  // --- For those who use the service ---

  // Waits until the service is awake, after waking it if need be. The service counts as used from the
  // call on. Throws an Error with code "service_unavailable" when the start fails or the run ends.
  Task<Hold> use();

  // The same without waiting: none if the service isn't awake.
  std::optional<Hold> try_hold();

 private:
  friend class Hold;
  ServiceState(std::string name, Action wake, Action release);
  void change(Status status) REQUIRES(mutex_);
  Hold enter() REQUIRES(mutex_);
  void leave();

  const std::string name_;
  const Action wake_, release_;
  mutable Mutex mutex_;
  Condition changed_ GUARDED_BY(mutex_);
  Clock::time_point last_activity_ GUARDED_BY(mutex_) = Clock::now();
  unsigned open_ GUARDED_BY(mutex_) = 0;
  unsigned failures_ GUARDED_BY(mutex_) = 0;
  bool wake_requested_ GUARDED_BY(mutex_) = false;
  mutable bool owner_waits_ GUARDED_BY(mutex_) = true;  // as it has heard that the service is in use
  Status status_ GUARDED_BY(mutex_) = Status::Asleep;
};

// The services that a request needs, in the order in which they are woken: the database first.
using WakeSet = std::vector<std::shared_ptr<ServiceState>>;

// Uses them all, or none if one of them isn't awake.
std::optional<std::vector<Hold>> try_hold(const WakeSet& services);

// Uses them all, after waking those that sleep.
Task<std::vector<Hold>> use(WakeSet services);

}  // namespace kivo::services
