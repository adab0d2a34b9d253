#include "clerk/values.h"

#include <gtest/gtest.h>

#include "common/error.h"

namespace kivo::clerk {
namespace {

std::string written(std::uint32_t type, const std::string& text) {
  std::string json;
  try {
    append_value(json, type, text);
  } catch (const Error& error) {
    return error.message();
  }
  return json;
}

TEST(Values, AreWrittenAsWhatTheyAre) {
  const struct {
    std::uint32_t type;
    const char *text, *json;
  } cases[] = {
      {16, "t", "true"},
      {16, "f", "false"},
      {20, "9007199254740991", "9007199254740991"},
      {20, "-9007199254740992", R"("-9007199254740992")"},
      {23, "+5", "5"},
      {23, "5x", "invalid digit found in string"},
      {23, "", "invalid digit found in string"},
      {701, "0.1", "0.1"},
      {701, "1e+300", "1e+300"},
      {701, "-Infinity", "null"},
      {700, "NaN", "null"},
      {1700, "1.50", R"("1.50")"},
      {25, "a \"b\"\n\\", R"("a \"b\"\n\\")"},
      {25, "caf\xC3\xA9 \xFF", "\"caf\xC3\xA9 \xEF\xBF\xBD\""},
      {114, R"({ "b" : [1.50, "x  \" y"],  "b": 123456789012345678901 })",
       R"({"b":[1.50,"x  \" y"],"b":123456789012345678901})"},
      {17, R"(\x0aff)", R"({"type":"Buffer","data":[10,255]})"},
      {17, R"(\x0af)", "bytea hex length"},
      {17, R"(a\\b\101)", R"({"type":"Buffer","data":[97,92,98,65]})"},
      {17, R"(\10)", "bytea escape"},
      {718, "<(1.5,-2),0.5>", R"({"x":1.5,"y":-2,"radius":0.5})"},
      {718, "<(1,2)>", "circle fields"},
      {1007, "{1,NULL,3}", "[1,null,3]"},
      {1007, "{{1,2},{3,4}}", "[[1,2],[3,4]]"},
      {1007, "{}", "[]"},
      {1007, "[0:1]={7,8}", "[7,8]"},
      {1007, "{1,2", "array separator"},
      {1007, "{1}x", "array trailing data"},
      {1007, "1", "array opening brace"},
      {1009, R"({"NULL","a,b",c\"d})", R"(["NULL","a,b","c\"d"])"},
      {1009, R"({"a)", "array quote"},
      {1009, R"({a\)", "array escape"},
      {1016, "{1}", R"(["1"])"},
      {1231, "{1.50,NaN}", "[1.5,null]"},
      {3807, R"({"{\"a\": 1}"})", R"([{"a":1}])"},
      {1187, R"({"1 year 2 mons",-01:02:03.5,00:00:00})",
       R"([{"months":2,"years":1},{"hours":-1,"milliseconds":-500,"minutes":-2,"seconds":-3},{}])"},
      {1187, "{P1Y2M}", R"(["P1Y2M"])"},
      {1186, "1 day", R"("1 day")"},
  };
  for (const auto& [type, text, json] : cases) EXPECT_EQ(written(type, text), json) << type << " " << text;
}

}  // namespace
}  // namespace kivo::clerk
