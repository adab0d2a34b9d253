/*
 * Checks that addresses come through parse and text() unchanged, that malformed ones are refused,
 * and how look_up answers for a known and an impossible name.
 */
#include "runtime/host/address.h"

#include <gtest/gtest.h>

#include "runtime/host/lookup.h"

namespace kivo::host {
namespace {

TEST(Address, ReadsWhatItWrites) {
  for (const char* text : {"127.0.0.1:80", "0.0.0.0:0", "[::1]:65535", "[fe80::1:2]:5432"}) {
    auto address = Address::parse(text);
    ASSERT_TRUE(address) << text;
    EXPECT_EQ(address->text(), text);
  }
  EXPECT_EQ(Address::parse("[fe80::1%3]:1")->v6.sin6_scope_id, 3);
  // Among them are a missing port, one above 65535, a sign, a trailing space, and brackets on the
  // wrong family.
  for (const char* text : {"", "127.0.0.1", "127.0.0.1:", "127.0.0.1:65536", "127.0.0.1:+1", "127.0.0.1:1 ",
                           "::1:80", "[127.0.0.1]:80", "[::1]", "[::1%x]:1", "localhost:80", "127.1:80"})
    EXPECT_FALSE(Address::parse(text)) << text;
}

TEST(Lookup, AsksTheMachine) {
  Lookup found = look_up("localhost", AF_INET);
  ASSERT_EQ(found.result, Lookup::found);
  EXPECT_EQ(found.addresses, std::vector{Address::loopback(0)});
  // The explicit length keeps the NUL inside the name.
  EXPECT_EQ(look_up(std::string("a\0b", 3), AF_INET).result, Lookup::failed);
}

}  // namespace
}  // namespace kivo::host
