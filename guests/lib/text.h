// Small things that texts from outside need.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::guests {

bool is_utf8(std::string_view text);
bool same_letters(std::string_view one, std::string_view other);  // whatever their case (ASCII)
std::string lower_case(std::string_view text);                    // of ASCII
std::string_view trim(std::string_view text);                     // spaces and tabs at both ends

// A whole number from 0 on, written in digits alone. None for anything else, and for more than `most`.
std::optional<std::int64_t> whole_number(std::string_view text, std::int64_t most = INT64_MAX);

// What stands before the next `end`, which is taken off with it; all if there is none.
std::string_view cut(std::string_view& text, char end);

// With %XX decoded. None for what isn't well formed, isn't UTF-8 or holds a zero byte.
std::optional<std::string> percent_decoded(std::string_view text, bool plus_is_space = false);
std::string percent_encoded(std::string_view text,
                            std::string_view kept = "");  // beside letters, digits, -._~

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
