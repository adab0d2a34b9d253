/*
 * Checks that a latch keeps its first outcome, that an interruption ends one wait, and that an
 * outcome ends them all, judged by return values and by the wake channel.
 */
#include "runtime/host/latch.h"

#include <gtest/gtest.h>
#include <poll.h>

#include "common/thread.h"

namespace kivo::host {
namespace {

using namespace std::chrono_literals;

bool readable(const Latch& latch) {
  pollfd channel{latch.wake_channel(), POLLIN, 0};
  return poll(&channel, 1, 0) == 1;
}

TEST(Latch, TheFirstOutcomeCounts) {
  Latch latch;
  EXPECT_FALSE(latch.done());
  Thread ends("ends", [&] {
    latch.set({.status = 3});
    latch.set({.status = 5});
  });
  EXPECT_EQ(latch.take_outcome().status, 3);
  EXPECT_TRUE(latch.done());
  EXPECT_THROW(latch.take_outcome(), Error);
}

TEST(Latch, InterruptionsEndOneWait) {
  Latch latch;
  // The second call finds the flag set, so both count as one interruption.
  latch.interrupt();
  latch.interrupt();
  EXPECT_TRUE(readable(latch));
  EXPECT_TRUE(latch.wait_for(1h));
  EXPECT_FALSE(readable(latch));
  EXPECT_FALSE(latch.wait_for(0ns));
}

TEST(Latch, TheOutcomeEndsAllWaitsForGood) {
  Latch latch;
  Thread ends("ends", [&] { latch.set({}); });
  EXPECT_FALSE(latch.wait_for(1h));
  latch.wait_done();
  ends.join();
  // Taking an interruption after the outcome must not empty the channel, or later polls would
  // sleep.
  latch.interrupt();
  latch.take_interrupt();
  EXPECT_TRUE(readable(latch));
}

}  // namespace
}  // namespace kivo::host
