/*
 * Checks that a spread group ends once and with the end of its first guest. Fake guests enter
 * themselves in a set while they live and count the signals they get; tests call their ended
 * callbacks by hand. The number of guests depends on the machine, so expectations use count.
 */
#include "runtime/services/spread.h"

#include <gtest/gtest.h>

#include <set>

namespace kivo::services {
namespace {

struct SpreadTest : testing::Test {
  struct Guest : GuestRun {
    explicit Guest(SpreadTest& test, std::function<void(End)> ended) : test(test), ended(std::move(ended)) {
      test.guests.insert(this);
    }
    ~Guest() override { test.guests.erase(this); }
    void stop(int) override { ++test.asked; }
    void kill() override { ++test.killed; }
    SpreadTest& test;
    std::function<void(End)> ended;
  };

  void end(int code, int but = 0) {
    // A copy, because the last end resets the group, whose guests then erase themselves from the
    // set.
    const auto all = std::vector(guests.begin(), guests.end());
    for (size_t i = but; i < all.size(); ++i) all[i]->ended({.code = code});
  }

  // Declared before group, so that it still exists when the guests' destructors use it.
  std::set<Guest*> guests;
  int asked = 0, killed = 0;
  std::vector<int> ends;
  std::unique_ptr<GuestRun> group = spread(
      [this](auto ended) { return std::make_unique<Guest>(*this, std::move(ended)); })([this](End how) {
    ends.push_back(how.code);
    group.reset();
  });
  const int count = int(guests.size());
};

TEST_F(SpreadTest, EndsOnceWhenAllWereAsked) {
  group->stop(15);
  EXPECT_EQ(asked, count);
  end(0);
  EXPECT_EQ(ends, std::vector{0});
  EXPECT_EQ(killed, 0);
  EXPECT_TRUE(guests.empty());
}

TEST_F(SpreadTest, EndsAsTheFirstWhenThatCrashes) {
  (*guests.begin())->ended({.code = 3});
  // Includes the guest that crashed: kill() goes to the whole group.
  EXPECT_EQ(killed, count);
  end(137, 1);
  EXPECT_EQ(ends, std::vector{3});
}

}  // namespace
}  // namespace kivo::services
