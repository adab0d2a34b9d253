/*
 * Checks when a flush may be left out, by driving Flushes with made-up change counts and devices,
 * without any disk.
 */
#include "runtime/host/flushes.h"

#include <gtest/gtest.h>

namespace kivo::host {
namespace {

using Need = Flushes::Need;

TEST(FlushesTest, LeavesOutOnlyThoseOfWhatIsOnTheDisk) {
  constexpr dev_t disk = 1, other = 2;
  Flushes flushes;
  // The first 100 calls still flush the file; the 101st is the first to exceed the limit.
  auto flush_many = [&](uint64_t changes) {
    for (int i = 0; i < 100; ++i) EXPECT_EQ(flushes.next(changes, disk), Need::file);
    EXPECT_EQ(flushes.next(changes, disk), Need::everything);
  };
  flush_many(7);
  flushes.tried(7, disk, true);
  EXPECT_EQ(flushes.next(7, disk), Need::nothing);
  EXPECT_EQ(flushes.next(7, other), Need::file);

  flush_many(8);
  EXPECT_EQ(flushes.next(9, disk), Need::file) << "changed meanwhile";
  // The success counts for change 8 only, and 9 is already current, so it's ignored.
  flushes.tried(8, disk, true);
  EXPECT_EQ(flushes.next(9, disk), Need::file);

  flush_many(10);
  flushes.tried(10, disk, false);
  // One failure lasts: even a new change count never brings back `everything`.
  for (uint64_t changes : {10, 11})
    for (int i = 0; i < 200; ++i)
      ASSERT_EQ(flushes.next(changes, disk), Need::file) << "something was lost: whose?";
}

}  // namespace
}  // namespace kivo::host
