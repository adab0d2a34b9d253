#include "common/text.h"

#include <gmock/gmock.h>

namespace kivo {
namespace {

using testing::ElementsAre;

TEST(Text, IsTakenApart) {
  std::string_view rest = "a,,b";
  EXPECT_EQ(cut(rest, ','), "a");
  EXPECT_EQ(rest, ",b");
  EXPECT_EQ(cut(rest, ';'), ",b");
  EXPECT_EQ(rest, "");
  EXPECT_THAT(split("a,,b", ','), ElementsAre("a", "", "b"));
  EXPECT_THAT(split("a,", ','), ElementsAre("a", ""));
  EXPECT_THAT(split("", ','), ElementsAre(""));
}

TEST(Text, KnowsPathsThatLeadNowhereElse) {
  for (const char* good : {"a", "a/b.js", "..a/b..", ".hidden"}) EXPECT_TRUE(is_plain_path(good)) << good;
  for (const char* bad : {"", "/a", "a/", "a//b", ".", "a/..", "../a", "a/./b"})
    EXPECT_FALSE(is_plain_path(bad)) << bad;
  EXPECT_FALSE(is_plain_path({"a\0b", 3}));
}

TEST(Text, HasPercentSigns) {
  EXPECT_EQ(percent_decode("%41b%c3%A4+"), "Ab\xc3\xa4+");
  for (const char* cut : {"%", "%4", "a%zz", "%4z"}) EXPECT_EQ(percent_decode(cut), std::nullopt) << cut;
  EXPECT_EQ(percent_encode("a b/\xc3\xa4~"), "a%20b%2F%C3%A4~");
  EXPECT_EQ(percent_encode("a.b/", "/"), "a%2Eb/");
}

TEST(Text, IsWellFormed) {
  for (const char* good : {"", "plain", "gr\u00fc\u00df", "\u4f60\u597d", "\U0010ffff"})
    EXPECT_TRUE(is_utf8(good)) << good;
  for (const char* bad : {"\xff", "a\x80", "cut \xe4\xbd", "overlong \xc0\xaf", "surrogate \xed\xa0\x80",
                          "beyond \xf4\x90\x80\x80"})
    EXPECT_FALSE(is_utf8(bad)) << bad;
}

TEST(Text, IsCutBetweenCharacters) {
  const std::string_view text = "a\u4f60\u00fc";
  std::vector<size_t> places;
  for (size_t at = 0; at <= text.size(); ++at)
    if (starts_character(text, at)) places.push_back(at);
  EXPECT_THAT(places, ElementsAre(0, 1, 4, 6));
  EXPECT_EQ(count_characters(text), 3u);
}

}  // namespace
}  // namespace kivo
