// What people learn from a runtime's output: kinds of failure that they can do something about.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kivo::supervision {

// The sentence for a line of a runtime's standard error that tells of a known kind of
// failure. It quotes no more of the line than a service's name and exit code.
std::optional<std::string> failure_category(std::string_view line);

// Whether such a sentence says what went wrong, and not just that a service ended of it.
bool names_cause(std::string_view failure);

}  // namespace kivo::supervision
