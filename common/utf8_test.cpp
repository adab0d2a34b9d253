#include "common/utf8.h"

#include <gtest/gtest.h>

namespace kivo {
namespace {

TEST(Utf8, TrimsAllKindsOfWhiteSpace) {
  EXPECT_EQ(trim(" \t\u00a0\u2003B\u00fccher \u3000und\u2029\r\n"), "B\u00fccher \u3000und");
  EXPECT_EQ(trim("\u0085 "), "");
  EXPECT_EQ(leading_space("\u2003x"), 3u);
}

TEST(Utf8, KnowsSmallLettersOfAllLanguages) {
  EXPECT_EQ(lower_case("CAF\u00c9 \u0416\u0423\u041a 12 \xff"), "caf\u00e9 \u0436\u0443\u043a 12 \xff");
}

}  // namespace
}  // namespace kivo
