/*
 * Checks who gives way when connections or wishes run out, with one letter added to `given_up` for
 * each place that is told to go.
 */
#include "guests/realtime/places.h"

#include <gtest/gtest.h>

#include <memory>

namespace kivo::guests::realtime {
namespace {

TEST(Places, AreGivenUpByWhoHasTheMost) {
  Places places({4, 100, 1000});
  std::string given_up;
  auto take = [&](const char* owner, char name) {
    return std::make_unique<Places::Place>(places, Owner{owner, owner},
                                           [&given_up, name] { given_up += name; });
  };
  const auto u = take("user", 'u'), a = take("anyone", 'a'), b = take("anyone", 'b');
  auto c = take("anyone", 'c');
  EXPECT_EQ(given_up, "");
  // The limit is 4. For d, "anyone" has a, b and c, so a goes; for e he has b, c and d, so b goes.
  const auto d = take("anyone", 'd'), e = take("other", 'e');
  EXPECT_EQ(given_up, "ab");
  c.reset();  // leaves room for one
  const auto f = take("other", 'f');
  EXPECT_EQ(given_up, "ab");
  const auto g = take("anyone", 'g');
  EXPECT_EQ(given_up, "abe");

  u->has(Places::wishes, 40);
  f->has(Places::wishes, 30);
  g->has(Places::wishes, 30);
  EXPECT_EQ(given_up, "abe");
  // This makes 120 of 100. "anyone" has 50 against 40 and 30, and d is his oldest with any wishes,
  // though g has more.
  d->has(Places::wishes, 20);  // has 50 with g
  EXPECT_EQ(given_up, "abed");
}

TEST(Places, AreSharedByAddressesFirst) {
  Places places({5, 0, 0});
  std::string given_up;
  auto take = [&](const char* address, const char* user, char name) {
    return std::make_unique<Places::Place>(places, Owner{address, user},
                                           [&given_up, name] { given_up += name; });
  };
  const auto a = take("1", "ann", 'a'), b = take("1", "ann", 'b');
  const auto x = take("2", "x", 'x'), y = take("2", "y", 'y'), z = take("2", "y", 'z');
  // Address 2 has three against two, and there user y has two against one, so the older of his
  // goes.
  const auto c = take("3", "tom", 'c');
  EXPECT_EQ(given_up, "y");
}

}  // namespace
}  // namespace kivo::guests::realtime
