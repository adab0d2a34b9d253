/*
 * Checks the limits of the reader with one text that it takes whole and several that it must
 * refuse.
 */
#include "runtime/run/test_hooks.h"

#include <gtest/gtest.h>

namespace kivo::run {
namespace {

TEST(TestHooks, TakeNumbersAndRefuseTheRest) {
  // 4294967295 is the largest number that fits in 32 bits.
  const TestHooks hooks =
      parse_test_hooks("fail-wake=4294967295,hold-exit=/a=b,stop-delay-ms=+5,hold-ready=500");
  EXPECT_EQ(hooks.tier.failing_wakes, 4294967295u);
  EXPECT_EQ(hooks.tier.hold_exit, "/a=b");
  EXPECT_EQ(hooks.tier.stop_delay, std::chrono::milliseconds(5));
  EXPECT_EQ(hooks.unready_starts, 500u);
  EXPECT_TRUE(hooks.held);
  // Among these are keys without an equals sign, a sign without digits, and 4294967296, one more
  // than fits.
  for (const char* text : {"fail-wake", "nonsense=1", "stop-delay-ms=+", "stop-delay-ms=-1",
                           "fail-wake=4294967296", "fail-wake=", "hold-exit"})
    EXPECT_ANY_THROW(parse_test_hooks(text)) << text;
}

}  // namespace
}  // namespace kivo::run
