// The encoding of forms, which queries have, too. See common/text.h for that of paths.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace kivo::http {

// A value for a query or form: letters, digits and "*-._" stay, space becomes "+", the rest "%XX".
std::string form_encode(std::string_view text);

// The parameters of a query or form, decoded leniently: "+" is a space, a stray "%" stays.
std::vector<std::pair<std::string, std::string>> form_values(std::string_view form);

// The first of them that is called `key`.
std::optional<std::string> form_value(std::string_view form, std::string_view key);

// Whether a segment of the undecoded path is "." or ".." once decoded, for those too who take "%2F" for a
// slash: such paths are refused, never resolved.
bool has_dot_segment(std::string_view path);

}  // namespace kivo::http
