#include "guests/lib/loop.h"

#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <deque>

#include "guests/lib/system.h"

namespace kivo::guests {

class Loop {
 public:
  std::deque<std::coroutine_handle<>> ready, later;
  std::vector<Wait*> waits;
  Time now = 0;
  bool ended = false;
  int promised = 0;  // tasks

  void run() {
    const int signals = sys::signals();
    Wait end(Wait::reading, signals, never);
    Time last = never;  // for them, once the service is asked to end
    if (signals >= 0) add(end);
    while (!ended) {
      resume(ready);
      const Time until = later.empty() ? 0 : clock() + 3;  // reading the clock takes a while
      for (; !later.empty() && !ended && clock() < until; resume(ready)) resume_one(later);
      if (ended || (waits.empty() && later.empty())) break;
      if (end.came_ && (!promised || now >= last)) break;
      Time next = later.empty() ? last : now;
      for (const Wait* wait : waits) next = std::min(next, wait->until_);
      wait(next);
      if (end.came_ && last == never) last = now + 8 * second;  // it would be killed after 30
    }
  }

  static void resume_one(std::deque<std::coroutine_handle<>>& tasks) {
    const std::coroutine_handle<> next = tasks.front();
    tasks.pop_front();
    next.resume();
  }
  void resume(std::deque<std::coroutine_handle<>>& tasks) const {
    while (!tasks.empty() && !ended) resume_one(tasks);
  }

  void add(Wait& wait) {
    wait.place_ = int(waits.size());
    wait.since_ = now;
    waits.push_back(&wait);
  }

  void remove(Wait& wait) {
    waits[wait.place_] = waits.back();
    waits[wait.place_]->place_ = wait.place_;
    waits.pop_back();
    wait.place_ = -1;
  }

  static Time clock() {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return Time(time.tv_sec) * 1000 + time.tv_nsec / 1'000'000;
  }

 private:
  void wait(Time until) {
    // To look at each of a thousand descriptors takes time. While others are busy, those that have been
    // silent for a while have a turn only now and then.
    const bool all = waits.size() < 100 || latest_ + 5 <= now;
    asked_.clear();
    for (Wait* wait : waits) {
      wait->looked_at_ = wait->what_ != Wait::time && (all || wait->since_ + second > now);
      if (wait->looked_at_) asked_.push_back({wait->descriptor_, wait->what_ == Wait::writing, false});
    }
    if (!all) until = std::min(until, now + 2);
    sys::poll(asked_, until == never ? -1 : std::max<Time>(until - now, 0));
    now = clock();
    if (all) latest_ = now;

    // Backwards, for the last one takes the place of one that leaves.
    size_t asked = asked_.size();
    for (size_t i = waits.size(); i-- > 0;) {
      Wait& wait = *waits[i];
      const bool came = wait.looked_at_ && asked_[--asked].ready;
      if (came || wait.until_ <= now) wait.end(came);
    }
  }

  Time latest_ = 0;  // turn of all
  std::vector<sys::Asked> asked_;
};

namespace {

Loop loop;

// A task that belongs to nobody.
struct Detached {
  struct promise_type {
    static inline promise_type* newest = nullptr;
    promise_type *older = newest, *newer = nullptr;
    promise_type() {
      if (older) older->newer = this;
      newest = this;
    }
    promise_type(const promise_type&) = delete;
    ~promise_type() {
      if (older) older->newer = newer;
      (newer ? newer->older : newest) = older;
    }

    Detached get_return_object() { return {}; }
    std::suspend_never initial_suspend() noexcept { return {}; }
    std::suspend_never final_suspend() noexcept { return {}; }
    void unhandled_exception() { std::abort(); }
    void return_void() {}
  };
};

Detached let_go(Task<> task) { co_await task; }

Task<> run_program(Task<int> program, int& code) {
  code = co_await program;
  loop.ended = true;
}

}  // namespace

Time now() {
  if (!loop.now) loop.now = Loop::clock();
  return loop.now;
}

int run(Task<int> program, int unfinished) {
  int code = unfinished;
  loop.now = Loop::clock();
  loop.ended = false;
  start(run_program(std::move(program), code));
  loop.run();
  return code;
}

void start(Task<> task) { let_go(std::move(task)); }

void start_promised(Task<> task) {
  start([](Task<> task) -> Task<> {
    ++loop.promised;
    co_await task;
    --loop.promised;
  }(std::move(task)));
}

void end_tasks() {
  using Promise = Detached::promise_type;
  while (Promise::newest) std::coroutine_handle<Promise>::from_promise(*Promise::newest).destroy();
  loop.ready.clear();
  loop.later.clear();
  loop.promised = 0;
}

void resume_soon(std::coroutine_handle<> waiting) { loop.ready.push_back(waiting); }

void SpareTime::await_suspend(std::coroutine_handle<> waiting) const { loop.later.push_back(waiting); }

void Wait::await_suspend(std::coroutine_handle<> waiting) {
  waiting_ = waiting;
  loop.add(*this);
}

void Wait::leave() {
  if (place_ >= 0) loop.remove(*this);
}

bool Wait::end(bool came) {
  if (place_ < 0) return false;
  came_ = came;
  leave();
  if (waiting_) resume_soon(waiting_);
  return true;
}

void Signal::Listener::await_suspend(std::coroutine_handle<> waiting) {
  signal_.listeners_.push_back(this);
  Wait::await_suspend(waiting);
}

Signal::Listener::~Listener() { std::erase(signal_.listeners_, this); }

void Signal::raise() {
  for (Listener* listener : std::exchange(listeners_, {})) listener->end(true);
}

}  // namespace kivo::guests
