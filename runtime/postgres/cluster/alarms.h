#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <string>

#include "common/mutex.h"
#include "common/thread.h"

namespace kivo::cluster {

// Calls back when a process's time has come: once, or again and again. Each process has one alarm.
class Alarms {
 public:
  using Time = std::chrono::microseconds;
  struct Setting {
    Time left{0};  // 0: none
    Time interval{0};
  };

  // The callbacks run on a thread of this name, one after the other. Throws an Error.
  explicit Alarms(const std::string& name);
  ~Alarms();

  // Returns what was set before.
  Setting set(int process, Setting next, std::function<void()> ring);
  Setting get(int process);
  void cancel(int process);  // doesn't wait for a callback that runs

 private:
  using Clock = std::chrono::steady_clock;
  struct Alarm {
    Clock::time_point due;
    Time interval;
    std::function<void()> ring;
    Setting setting() const;
  };
  void run();

  Mutex lock_;
  ConditionVariable changed_;
  std::map<int, Alarm> alarms_ GUARDED_BY(lock_);
  bool ending_ GUARDED_BY(lock_) = false;
  Thread thread_;
};

}  // namespace kivo::cluster
