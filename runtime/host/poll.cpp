// The one function through which a guest waits: for time to pass, for descriptors to
// become ready, or for whichever comes first.
#include <poll.h>
#include <sched.h>

#include <algorithm>
#include <unordered_map>

#include "runtime/host/imports.h"

namespace kivo::host {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::nanoseconds, std::chrono::milliseconds;

enum Tag : uint8_t { clock, fd_read, fd_write };
enum ClockId : uint32_t { realtime, monotonic, process_time, thread_time };
constexpr uint16_t absolute = 1, hang_up = 1;

struct Subscription {  // as it lies in guest memory
  uint64_t userdata;
  uint8_t tag;
  alignas(8) uint32_t subject;  // a clock's id or a descriptor's number
  uint64_t timeout, precision;
  uint16_t flags;
};
static_assert(sizeof(Subscription) == 48 && offsetof(Subscription, flags) == 40);
constexpr uint32_t subscription_size = sizeof(Subscription), event_size = 32;
constexpr uint32_t most_subscriptions = 1 << 20;  // the host keeps a record of each

// One subscription while the call waits.
struct Awaited {
  uint64_t userdata;
  uint8_t tag;
  Clock::time_point deadline = Clock::time_point::max();  // of a clock
  std::shared_ptr<Descriptor> descriptor = nullptr;       // null for a number that isn't open
  Wait wait = {};
  size_t entry = 0;  // where the host reports on it, if it is polled

  bool polled() const { return wait.host >= 0; }
  short events() const { return tag == fd_read || wait.notification ? POLLIN : POLLOUT; }
};

struct Event {
  uint64_t bytes = 0;
  uint16_t flags = 0;
};

// Writes events one after the other, then their number.
class Events {
 public:
  Events(Memory& memory, uint32_t out) : memory_(memory), next_(out), first_(out) {}

  // Leaves the padding as it is.
  void write(uint64_t userdata, uint8_t type, Event event) {
    memory_.write(next_, userdata);
    memory_.write(next_ + 8, uint16_t(Errno::success));
    memory_.write(next_ + 10, type);
    memory_.write(next_ + 16, event.bytes);
    memory_.write(next_ + 24, event.flags);
    next_ += event_size;
  }
  uint32_t count() const { return (next_ - first_) / event_size; }

 private:
  Memory& memory_;
  uint32_t next_, first_;
};

// A century is as good as for ever, and can be added to any instant.
nanoseconds duration(uint64_t timeout) {
  constexpr nanoseconds most = std::chrono::years(100);
  return nanoseconds(std::min(timeout, uint64_t(most.count())));
}

void check_clock(const Subscription& given) {
  if (given.subject > thread_time || given.flags > absolute) throw Errno::inval;
}

Clock::time_point deadline_of(const Guest& guest, const Subscription& given, Clock::time_point now) {
  check_clock(given);
  if (given.subject == realtime && given.flags) throw Errno::notsup;
  if (given.subject > monotonic) throw Errno::inval;
  return (given.flags ? guest.start : now) + duration(given.timeout);
}

std::vector<Awaited> parse(Call& call, uint32_t in, uint32_t count) {
  const Clock::time_point now = Clock::now();
  std::vector<Awaited> parsed;
  parsed.reserve(count);
  for (const uint8_t* at = call.memory.at(in, uint64_t(count) * subscription_size); count--;
       at += subscription_size) {
    Subscription given;
    std::memcpy(&given, at, sizeof given);
    Awaited& one = parsed.emplace_back(Awaited{given.userdata, given.tag});
    if (given.tag > fd_write) throw Errno::inval;
    if (given.tag == clock) {
      one.deadline = deadline_of(call.guest, given, now);
      continue;
    }
    try {
      one.descriptor = call.guest.descriptors.get(given.subject);
      one.wait = one.descriptor->wait();
    } catch (Errno) {  // not open: reported as a hang-up
    }
  }
  return parsed;
}

int until(Clock::time_point deadline) {
  auto left = std::chrono::ceil<milliseconds>(deadline - Clock::now()).count();
  if (left > INT32_MAX) throw Errno::inval;
  return int(std::max<int64_t>(left, 0));
}

// To put a thread to sleep and wake it again takes longer than many a wait. So the wait after a short one
// begins by looking again and again, for as long as a short one lasts. Others may have the processor
// meanwhile.
int poll_soon(std::vector<pollfd>& entries, int timeout) {
  constexpr std::chrono::microseconds short_wait(300);
  static thread_local bool soon = false;
  if (!timeout) return poll(entries.data(), entries.size(), 0);
  const Clock::time_point begin = Clock::now();
  auto is_short = [&] { return Clock::now() < begin + short_wait; };
  for (; soon; soon = is_short()) {
    if (int reported = poll(entries.data(), entries.size(), 0)) return reported;
    sched_yield();
  }
  int reported = poll(entries.data(), entries.size(), timeout);
  soon = is_short();
  return reported;
}

// Waits for the first of `awaited`, and returns whether it was the earliest clock. What the host
// reports is left in `entries`.
bool wait(Latch& latch, std::vector<Awaited>& awaited, std::vector<pollfd>& entries) {
  // One entry for each host descriptor, as the host takes no more than a process may have open.
  std::unordered_map<int, size_t> entry_of;
  bool ready = false;
  auto deadline = Clock::time_point::max();
  for (Awaited& one : awaited) {
    deadline = std::min(deadline, one.deadline);
    if (!one.polled()) {
      ready |= one.tag != clock;
      continue;
    }
    auto [known, added] = entry_of.try_emplace(one.wait.host, entries.size());
    if (added) entries.push_back({one.wait.host, 0, 0});
    one.entry = known->second;
    entries[one.entry].events |= one.events();
  }
  if (entries.empty() && !ready) {
    if (latch.wait_for(std::max(deadline - Clock::now(), nanoseconds(0)))) throw Errno::intr;
    return true;
  }

  entries.push_back({ready ? -1 : latch.wake_channel(), POLLIN, 0});
  for (;;) {
    int timeout = ready ? 0 : deadline == Clock::time_point::max() ? -1 : until(deadline);
    int reported = poll_soon(entries, timeout);
    if (reported < 0 && errno == EINTR) continue;
    if (reported < 0) throw from_errno(errno);
    // With other news beside it, an interruption stays for the next call.
    if (reported == 1 && entries.back().revents && !latch.done()) {
      latch.take_interrupt();
      throw Errno::intr;
    }
    return !reported && !ready;
  }
}

std::optional<Event> event_of(const Guest& guest, const Awaited& one, const std::vector<pollfd>& entries) {
  const short reported = one.polled() ? entries[one.entry].revents : 0;
  if (!one.descriptor || reported & POLLNVAL) return Event{0, hang_up};
  if (one.polled() && !(reported & (one.events() | POLLERR | POLLHUP))) return {};
  const uint64_t bytes = one.tag == fd_read && guest.counts_bytes ? one.descriptor->available() : 0;
  return Event{bytes, uint16_t(!one.wait.notification && reported & POLLHUP ? hang_up : 0)};
}

// A guest's sleep: one timed wait, without anything else around it.
bool sleep(Call& call, uint32_t in, uint32_t out) {
  Subscription given;
  std::memcpy(&given, call.memory.at(in, sizeof given), sizeof given);
  if (given.tag != clock) return false;
  check_clock(given);
  if (given.flags) return false;
  if (call.guest.finished->wait_for(duration(given.timeout))) throw Errno::intr;
  Events(call.memory, out).write(given.userdata, clock, {});
  return true;
}

void poll_oneoff(Call& call, uint32_t in, uint32_t out, uint32_t count, uint32_t count_out) {
  Latch& latch = *call.guest.finished;
  if (!count) {  // a thread that has nothing more to do
    if (!call.guest.shared_memory) throw Errno::inval;
    return latch.wait_done();
  }
  uint64_t size = uint64_t(count) * subscription_size;
  if (size > UINT32_MAX) throw Errno::fault;
  call.memory.check(in, size, alignof(uint64_t));
  call.memory.check(out, uint64_t(count) * event_size, alignof(uint64_t));
  call.memory.check(count_out, sizeof(uint32_t), alignof(uint32_t));
  if (count > most_subscriptions) throw Errno::inval;
  if (latch.take_interrupt()) throw Errno::intr;
  if (count == 1 && sleep(call, in, out)) return call.memory.write(count_out, uint32_t(1));

  std::vector<Awaited> awaited = parse(call, in, count);
  std::vector<pollfd> entries;
  const bool timed_out = wait(latch, awaited, entries);

  const Clock::time_point now = Clock::now();
  auto earliest = std::min_element(awaited.begin(), awaited.end(), [](const Awaited& a, const Awaited& b) {
    return a.deadline < b.deadline;
  });
  Events events(call.memory, out);
  for (auto one = awaited.begin(); one != awaited.end(); ++one) {
    if (one->tag == clock) {
      if (one->deadline <= now || (timed_out && one == earliest)) events.write(one->userdata, clock, {});
    } else if (auto event = event_of(call.guest, *one, entries)) {
      events.write(one->userdata, one->tag, *event);
    }
  }
  call.memory.write(count_out, events.count());
}

constexpr Import functions[] = {{"wasi_snapshot_preview1", "poll_oneoff", answers<poll_oneoff>}};

}  // namespace

const Imports poll_functions = functions;

}  // namespace kivo::host
