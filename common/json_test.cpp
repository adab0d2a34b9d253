#include "common/json.h"

#include <gtest/gtest.h>

#include "common/error.h"

namespace kivo {
namespace {

TEST(Json, KeepsNumbersExactAndEscapesOnlyWhatItMust) {
  Json value = json::parse(
      R"({"b":[18446744073709551615,-9223372036854775808,5,5.0],"a":"\u0000\b\t\n\f\r\u001f\"\\/é\u007f"})");
  EXPECT_EQ(json::to_text(value),
            "{\"a\":\"\\u0000\\b\\t\\n\\f\\r\\u001f\\\"\\\\/"
            "é\x7f\",\"b\":[18446744073709551615,-9223372036854775808,5,5.0]}");
  EXPECT_EQ(json::to_text("\xff"), "\"\xef\xbf\xbd\"");
  EXPECT_FALSE(json::identical(5, 5.0));
  EXPECT_TRUE(json::identical(5, 5u));
}

TEST(Json, RefusesWhatCantBeTrusted) {
  auto nested = [](size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
  EXPECT_NO_THROW(json::parse(nested(json::max_depth)));
  std::string many = "[{}";
  for (int i = 0; i < 1'000'000; ++i) many += ",{}";
  for (const std::string& text :
       {nested(json::max_depth + 1), std::string(1000000, '['), std::string(R"({"a":{"b":1,"b":1}})"),
        std::string(""), std::string("1 2"), std::string("[1,]"), std::string("\"\xff\""),
        std::string("1e999"), many + "]"}) {
    try {
      json::parse(text);
      ADD_FAILURE() << text.substr(0, 50);
    } catch (const Error& error) {
      EXPECT_EQ(error.code(), "invalid_json");
    }
  }
}

}  // namespace
}  // namespace kivo
