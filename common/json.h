// JSON from outside and to outside. Integers stay exact: 5 and 5.0 are different values.
#pragma once

#include <nlohmann/json.hpp>
#include <string>
#include <string_view>

namespace kivo {

// Keeps the members of an object in ascending byte order of their names.
using Json = nlohmann::json;

namespace json {

// Lists and objects inside one another; a text that goes deeper is refused.
constexpr size_t max_depth = 128;

// Refuses what is no JSON, objects with repeated members, and long texts of nothing but tiny values, which
// would take many times their length. The error tells why and where, and has the code invalid_json.
Json parse(std::string_view text);

// Without white space; escapes only what has to be escaped. Bytes that are not UTF-8
// become U+FFFD.
std::string to_text(const Json& value);

// For people: two spaces for each level.
std::string to_pretty_text(const Json& value);

// Null where `value` is no object or has no such member.
Json member(const Json& value, const std::string& name);

// Whether both would be written alike. `==` takes 5 and 5.0 for equal; this doesn't.
bool identical(const Json& left, const Json& right);

}  // namespace json
}  // namespace kivo
