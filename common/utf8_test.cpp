#include "common/utf8.h"

#include <gtest/gtest.h>

namespace kivo {
namespace {

TEST(Utf8, RefusesWhatIsNotWellFormed) {
  for (const char* good : {"", "plain", "gr\u00fc\u00df", "\u4f60\u597d", "\U0010ffff"})
    EXPECT_TRUE(is_utf8(good)) << good;
  for (const char* bad : {"\xff", "a\x80", "cut \xe4\xbd", "overlong \xc0\xaf", "surrogate \xed\xa0\x80",
                          "beyond \xf4\x90\x80\x80"})
    EXPECT_FALSE(is_utf8(bad)) << bad;
}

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
