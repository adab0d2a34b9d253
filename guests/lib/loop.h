// The one loop in which all tasks of a service wait: for descriptors, for time to pass, for each other.
//
//   int main() { return run(program()); }
#pragma once

#include <cstdint>
#include <vector>

#include "guests/lib/task.h"

namespace kivo::guests {

// Milliseconds on a clock that only goes forwards.
using Time = std::int64_t;
constexpr Time never = INT64_MAX, second = 1000, minute = 60 * second;
Time now();

// Runs the program to its end and returns its exit code. Returns `unfinished` earlier if the service is asked
// to end.
int run(Task<int> program, int unfinished = 0);

// Lets a task go on beside its caller.
void start(Task<> task);

// The same for what somebody has been promised: a service that is asked to end does that first, for some
// seconds at most.
void start_promised(Task<> task);

// After run(): ends the tasks that still wait. For tests, which run one program after another.
void end_tasks();

// Something that is waited for. Awaiting it gives false if the time was up first.
class Wait {
 public:
  enum What : std::uint8_t { time, reading, writing };
  Wait(What what, int descriptor, Time until) : what_(what), descriptor_(descriptor), until_(until) {}
  Wait(const Wait&) = delete;
  ~Wait() { leave(); }

  bool await_ready() const { return false; }
  void await_suspend(std::coroutine_handle<> waiting);
  bool await_resume() const { return came_; }

 private:
  friend class Loop;
  friend class Signal;
  void leave();         // the loop
  bool end(bool came);  // and lets who waits go on; false if that has happened

  const What what_;
  bool came_ = false;
  const int descriptor_;
  const Time until_;
  int place_ = -1;  // in the loop's list
  Time since_ = 0;
  bool looked_at_ = false;  // in this turn
  std::coroutine_handle<> waiting_;
};

inline Wait readable(int descriptor, Time until = never) { return {Wait::reading, descriptor, until}; }
inline Wait writable(int descriptor, Time until = never) { return {Wait::writing, descriptor, until}; }
inline Wait sleep_until(Time until) { return {Wait::time, -1, until}; }

// Goes on when nobody has anything else to do, or after a while: for what moves much data, however many do.
struct SpareTime {
  bool await_ready() const { return false; }
  void await_suspend(std::coroutine_handle<> waiting) const;
  void await_resume() const {}
};

// News for tasks that wait for it. Must outlive them.
//
//   while (queue.empty()) co_await changed.wait();     and elsewhere: queue.push(job), changed.raise();
class Signal {
 public:
  Signal() = default;
  Signal(const Signal&) = delete;

  class Listener : public Wait {
   public:
    Listener(Signal& signal, Time until) : Wait(time, -1, until), signal_(signal) {}
    ~Listener();
    void await_suspend(std::coroutine_handle<> waiting);

   private:
    Signal& signal_;
  };
  Listener wait(Time until = never) { return {*this, until}; }

  void raise();  // for all who wait now

 private:
  std::vector<Listener*> listeners_;
};

}  // namespace kivo::guests
