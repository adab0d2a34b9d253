#include "guests/storage/conditions.h"

#include <gtest/gtest.h>

namespace kivo::guests::storage {
namespace {

TEST(Conditions, HoldAsHttpSays) {
  const char *tag = "\"a\"", *date = "Fri, 01 Jan 2027 12:00:00 GMT",
             *before = "Fri, 01 Jan 2027 11:59:59 GMT";
  constexpr int refused = -1;
  const struct {
    std::vector<std::pair<const char*, const char*>> headers;
    int outcome;
  } cases[] = {
      {{}, 0},
      {{{"If-Match", "\"a\""}}, 0},
      {{{"If-Match", "\"b\", \"a\""}}, 0},
      {{{"If-Match", "a"}}, 0},  // as some clients write it
      {{{"If-Match", "*"}}, 0},
      {{{"If-Match", "\"b\""}}, 412},
      {{{"If-Match", "W/\"a\""}}, 412},
      {{{"If-Match", ""}}, refused},
      {{{"If-None-Match", "*"}}, 304},
      {{{"If-None-Match", "W/\"a\""}}, 304},
      {{{"If-None-Match", "\"aa\""}}, 0},
      {{{"If-Unmodified-Since", date}}, 0},
      {{{"If-Unmodified-Since", before}}, 412},
      {{{"If-Unmodified-Since", "Friday, 01-Jan-27 11:59:59 GMT"}}, 412},
      {{{"If-Unmodified-Since", "Fri Jan  1 11:59:59 2027"}}, 412},
      {{{"If-Unmodified-Since", "yesterday"}}, refused},
      {{{"If-Modified-Since", date}}, 304},
      {{{"If-Modified-Since", before}}, 0},
      {{{"If-Modified-Since", "0"}}, 0},  // as pages write it to get a file anew
      // Tags say more than dates.
      {{{"If-Match", "\"a\""}, {"If-Unmodified-Since", before}}, 0},
      {{{"If-None-Match", "\"b\""}, {"If-Modified-Since", date}}, 0},
  };
  for (const auto& [given, outcome] : cases) {
    Headers headers;
    std::string text;
    for (const auto& [name, value] : given) {
      headers.add(name, value);
      text += std::string(name) + ": " + value + "  ";
    }
    const auto conditions = read_conditions(headers);
    EXPECT_EQ(conditions ? conditions->judge(tag, date) : refused, outcome) << text;
  }
}

}  // namespace
}  // namespace kivo::guests::storage
