/*
 * Keeps one timer per process and rings them from a single thread. That thread sleeps until the
 * earliest is due, gathers what to ring under lock_, and rings after releasing it; set() wakes it
 * because a new alarm may come sooner. The destructor joins it, and so waits for a running
 * callback.
 */
#include "runtime/postgres/cluster/alarms.h"

#include <algorithm>
#include <vector>

namespace kivo::cluster {

// A century is as good as for ever, and can be added to any instant.
constexpr Alarms::Time longest = std::chrono::years(100);

Alarms::Alarms(const std::string& name) : thread_(name, [this] { run(); }) {}

Alarms::~Alarms() {
  {
    Lock guard(lock_);
    ending_ = true;
  }
  changed_.notify_all();
  thread_.join();
}

Alarms::Setting Alarms::Alarm::setting() const {
  return {std::max(std::chrono::duration_cast<Time>(due - Clock::now()), Time(0)), interval};
}

Alarms::Setting Alarms::set(int process, Setting next, std::function<void()> ring) {
  Lock guard(lock_);
  Setting before;
  if (auto found = alarms_.find(process); found != alarms_.end()) {
    before = found->second.setting();
    alarms_.erase(found);
  }
  if (next.left.count()) {
    const Clock::time_point due = Clock::now() + std::min(next.left, longest);
    alarms_.emplace(process, Alarm{due, std::min(next.interval, longest), std::move(ring)});
    changed_.notify_all();
  }
  return before;
}

Alarms::Setting Alarms::get(int process) {
  Lock guard(lock_);
  auto found = alarms_.find(process);
  return found == alarms_.end() ? Setting() : found->second.setting();
}

void Alarms::cancel(int process) {
  Lock guard(lock_);
  alarms_.erase(process);
}

void Alarms::run() {
  Lock guard(lock_);
  while (!ending_) {
    const auto now = Clock::now();
    auto next = now + longest;
    std::vector<std::function<void()>> due;
    for (auto at = alarms_.begin(); at != alarms_.end();) {
      Alarm& alarm = at->second;
      if (alarm.due <= now) {
        due.push_back(alarm.ring);
        if (!alarm.interval.count()) {
          at = alarms_.erase(at);
          continue;
        }
        // Steps to the first instant after now that fits the interval: due at 100 with interval
        // 10, seen at 125, gives (2 + 1) * 10 and so 130.
        alarm.due +=
            ((now - alarm.due) / alarm.interval + 1) * alarm.interval;  // what was missed is not made up
      }
      next = std::min(next, alarm.due);
      ++at;
    }
    if (due.empty()) {
      changed_.wait_until(guard, next);
      continue;
    }
    // Callbacks may take locks whose holders call set() or cancel(), so holding lock_ here could
    // deadlock.
    guard.unlock();
    for (const auto& ring : due) ring();
    guard.lock();
  }
}

}  // namespace kivo::cluster
