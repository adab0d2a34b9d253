// Small things that texts from outside need, beside those of common/text.h.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/text.h"

namespace kivo::guests {

// A whole number from 0 on, written in digits alone. None for anything else, and for more than `most`.
std::optional<std::int64_t> whole_number(std::string_view text, std::int64_t most = INT64_MAX);

// Whether it is one of the words: "bucket object".
bool is_among(std::string_view name, std::string_view words);

// With %XX decoded, as percent_decode() does. None also for what isn't UTF-8 or holds a zero byte.
std::optional<std::string> decoded_text(std::string_view text, bool plus_is_space = false);

// A form or a query: "a=1&b=x%20y". None if a part of it isn't well formed. Empty parts count for nothing.
struct Parameter {
  std::string name, value;
};
std::optional<std::vector<Parameter>> read_parameters(std::string_view query);
const std::string* find(const std::vector<Parameter>& parameters, std::string_view name);  // null: missing

// An absolute address: http://name:8080/path?query, postgres://user:password@name:5432/database
struct Url {
  std::string scheme, user, password, host;  // decoded; an IPv6 address without its brackets
  int port = 0;                              // 0: none given
  std::string target;                        // path and query as they stand; "/" where there is none
};
std::optional<Url> read_url(std::string_view text);

}  // namespace kivo::guests
