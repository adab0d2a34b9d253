/*
 * Calls poll_oneoff as a guest would and checks what it writes back. A test queues subscriptions
 * in guest memory with await_clock() and await(). Then poll() makes the call and empties the
 * queue, and events() turns the answer into one string to compare. The pipe that the constructor
 * opens gives the tests a descriptor that can be quiet, readable or closed at its other end.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include "common/thread.h"
#include "runtime/host/host_calls.h"

namespace kivo::host {
namespace {

// Subscriptions take 48 bytes and events 32, so 85 subscriptions fit below `out` and 128 events
// below `count_out`. The longest list here has 70.
constexpr uint32_t in = 0, out = 4096, count_out = 8192;
constexpr uint32_t end = HostCalls::memory_size;
constexpr uint8_t clock_tag = 0, reading = 1, writing = 2;
constexpr uint64_t millisecond = 1000000, hour = 3600000 * millisecond;

class Poll : public testing::Test {
 protected:
  Poll() {
    if (host("vidizud_os.pipe", out)) throw std::runtime_error("no pipe");
    // Copied out of guest memory at once, as later events are written over this place.
    pipe_out = host.get<uint32_t>(out);
    pipe_in = host.get<uint32_t>(out + 4);
  }

  // Subscriptions follow each other, with userdata 100, 101...
  void await_clock(uint32_t id, uint64_t timeout, uint16_t flags = 0) {
    uint32_t at = next(clock_tag, id);
    host.put(at + 24, timeout);
    host.put(at + 40, flags);
  }
  void await(uint8_t tag, uint32_t fd) { next(tag, fd); }

  int32_t poll() {
    // The exchange sets `count` back to zero whether or not the call succeeds, so the next list
    // starts at `in` and with userdata 100 again.
    return host("wasi_snapshot_preview1.poll_oneoff", in, out, std::exchange(count, 0), count_out);
  }

  // What poll_oneoff says, as "userdata:type:bytes:flags" for each event.
  std::string events() {
    if (int32_t error = poll()) return "error " + std::to_string(error);
    std::string told;
    for (uint32_t i = 0; i < host.get<uint32_t>(count_out); ++i) {
      uint32_t at = out + 32 * i;
      EXPECT_EQ(host.get<uint16_t>(at + 8), 0);
      told += (i ? " " : "") + std::to_string(host.get<uint64_t>(at)) + ":" +
              std::to_string(host.get<uint8_t>(at + 10)) + ":" + std::to_string(host.get<uint64_t>(at + 16)) +
              ":" + std::to_string(host.get<uint16_t>(at + 24));
    }
    return told;
  }

  HostCalls host;
  uint32_t pipe_out, pipe_in, count = 0;

 private:
  uint32_t next(uint8_t tag, uint32_t subject) {
    uint32_t at = in + 48 * count;
    // Clears what an earlier subscription left here, such as a timeout or flags.
    host.put(at, std::string(48, '\0'));
    host.put(at, uint64_t(100 + count++));
    host.put(at + 8, tag);
    host.put(at + 16, subject);
    return at;
  }
};

TEST_F(Poll, FindsWhatIsReady) {
  await(reading, pipe_out), await_clock(1, 0);
  EXPECT_EQ(events(), "101:0:0:0") << "an empty pipe and a clock";

  // A vector of one buffer, seven bytes from address 0. What they hold doesn't matter, only their
  // number.
  host.put(out, uint32_t(0)), host.put(out + 4, uint32_t(7));
  ASSERT_EQ(host("wasi_snapshot_preview1.fd_write", pipe_in, out, 1, count_out), 0);
  // The clock, 100, has an hour to go and so is missing from the answer. The descriptors are
  // ready, which keeps the call from waiting for it.
  await_clock(1, hour), await(reading, pipe_out), await(writing, pipe_in), await(reading, pipe_in + 1);
  EXPECT_EQ(events(), "101:1:7:0 102:2:0:0 103:1:0:1") << "bytes, room, and a number that isn't open";

  host.guest->descriptors.close(pipe_in);
  await(reading, pipe_out), await_clock(0, hour);
  EXPECT_EQ(events(), "100:1:7:1") << "the last bytes";

  uint32_t file = host.guest->descriptors.insert(image_directory(nullptr, "/"));
  await(reading, file), await(writing, file), await(reading, pipe_out + 100);
  EXPECT_EQ(events(), "100:1:1:0 101:2:0:0 102:1:0:1") << "directories never wait";
}

TEST_F(Poll, TakesMoreSubscriptionsThanTheProcessMayHaveDescriptors) {
  rlimit before;
  getrlimit(RLIMIT_NOFILE, &before);
  // Only the soft limit goes down, so it can be raised again afterwards. Linux refuses to poll
  // more entries than this limit. The 70 subscriptions pass because they name one descriptor and
  // share one entry.
  const rlimit few{60, before.rlim_max};
  for (int i = 0; i < 70; ++i) await(writing, pipe_in);
  setrlimit(RLIMIT_NOFILE, &few);
  EXPECT_EQ(poll(), 0);
  setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_EQ(host.get<uint32_t>(count_out), 70u);
}

TEST_F(Poll, MeasuresTime) {
  using Clock = std::chrono::steady_clock;
  // A single relative clock takes the short way through sleep(), which accepts ids 2 and 3. Beside
  // another subscription they are refused, as RefusesWhatIsWrong checks.
  for (uint32_t id : {0, 1, 2, 3}) {  // alone, each clock only lets time pass
    Clock::time_point start = Clock::now();
    await_clock(id, 2 * millisecond);
    EXPECT_EQ(events(), "100:0:0:0");
    EXPECT_GE(Clock::now() - start, std::chrono::milliseconds(2));
  }
  await_clock(1, hour), await_clock(1, 1), await_clock(0, 1);
  EXPECT_EQ(events(), "101:0:0:0 102:0:0:0");
  // With flag 1 the timeout counts from the guest's start, so 0 is that start itself.
  await_clock(1, 0, 1);
  EXPECT_EQ(events(), "100:0:0:0") << "an instant that has passed";
  await_clock(1, millisecond), await(reading, pipe_out);
  EXPECT_EQ(events(), "100:0:0:0");
}

TEST_F(Poll, RefusesWhatIsWrong) {
  auto one = [&](auto... clock) {
    // The second subscription keeps the call from the short way for a lone clock.
    await_clock(clock...), await(reading, pipe_out);
    return poll();
  };
  EXPECT_EQ(one(0, 0, 1), 58) << "the time of day as a deadline";
  EXPECT_EQ(one(2, 0), 28);
  EXPECT_EQ(one(4, 0), 28);
  EXPECT_EQ(one(1, 0, 2), 28);
  // 30 days are 2592000000 milliseconds, more than the 2147483647 that poll() can be given.
  EXPECT_EQ(one(1, 30 * 24 * hour), 28) << "too far away to wait for";
  EXPECT_EQ(one(1, UINT64_MAX), 28);
  await_clock(4, 0);
  EXPECT_EQ(poll(), 28);
  await(3, 0);
  EXPECT_EQ(poll(), 28);

  await_clock(1, 0);
  struct Case {
    int32_t expected;
    uint32_t in, out, count, count_out;
  };
  // The subscription stays at `in` for all cases, which pass their own count. The last count times
  // 48 is 4294967328, which would wrap to 32 in 32 bits.
  for (const auto& [expected, from, to, number, at] : {Case{28, 4, out, 1, count_out},
                                                       {28, in, out + 4, 1, count_out},
                                                       {28, in, out, 1, count_out + 2},
                                                       {21, in, end - 24, 1, count_out},
                                                       {21, end - 40, out, 1, count_out},
                                                       {21, in, out, 1, end - 2},
                                                       {21, in, out, 0xffffffff, count_out},
                                                       {21, in, out, 89478486, count_out}})
    EXPECT_EQ(host("wasi_snapshot_preview1.poll_oneoff", from, to, number, at), expected);
}

TEST_F(Poll, EndsEarly) {
  // Comes before the call, which finds it on entry and doesn't begin to wait.
  host.latch->interrupt();
  await_clock(1, hour);
  EXPECT_EQ(poll(), 27);

  Thread interrupter("interrupter", [&] { host.latch->interrupt(); });
  await(reading, pipe_out);
  EXPECT_EQ(poll(), 27);
  interrupter.join();
  await(reading, pipe_out), await_clock(1, millisecond);
  EXPECT_EQ(events(), "101:0:0:0") << "once for each interruption";

  Thread stopper("stopper", [&] { host.latch->set({}); });
  await(reading, pipe_out), await_clock(1, hour);
  EXPECT_THROW(poll(), Finished);
  // The call before used up the queue, so this one passes a count of zero, and ends in the same
  // way.
  EXPECT_THROW(poll(), Finished);
}

// A call without subscriptions is how a thread with nothing to do waits for its guest's end.
TEST(PollForNothing, WaitsForTheEnd) {
  const std::string_view poll = "wasi_snapshot_preview1.poll_oneoff";
  EXPECT_EQ(HostCalls()(poll, in, out, 0, count_out), 28) << "where there are no other threads";
  HostCalls threaded(HostCalls::Kind::threaded);
  Thread stopper("stopper", [&] { threaded.latch->set({}); });
  EXPECT_THROW(threaded(poll, in, out, 0, count_out), Finished);
}

}  // namespace
}  // namespace kivo::host
