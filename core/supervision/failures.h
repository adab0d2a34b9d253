// What people learn from a runtime's output: kinds of failure that they can do something about.
#pragma once

#include <optional>
#include <string_view>

#include "common/error.h"

namespace kivo::supervision {

// The code of all that the database itself is to blame for.
inline constexpr const char* database_failed = "database_failed";

// What to say for a line of a runtime's standard error that tells of a known kind of
// failure. It quotes no more of the line than a service's name and exit code.
std::optional<Error> failure_category(std::string_view line);

// Whether that says what went wrong, and not just that a service ended of it.
bool names_cause(const Error& failure);

}  // namespace kivo::supervision
