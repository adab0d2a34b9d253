// The encodings of URLs and forms.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kivo::http {

// "%41b" -> "Ab". Nothing when a "%" isn't followed by two hexadecimal digits.
std::optional<std::string> percent_decode(std::string_view text);

// A value for a query or form: letters, digits and "*-._" stay, space becomes "+", the rest "%XX".
std::string form_encode(std::string_view text);

// The first parameter `key` of a query or form, decoded leniently: "+" is a space, a stray "%" stays.
std::optional<std::string> form_value(std::string_view form, std::string_view key);

// Whether a segment of the undecoded path is "." or ".." once decoded: such paths are refused, never
// resolved.
bool has_dot_segment(std::string_view path);

}  // namespace kivo::http
