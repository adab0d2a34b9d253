// The recorded migrations of a database: [{"version":…,"name":…,"statements":[…]}], oldest first.
#pragma once

#include <string>

#include "common/json.h"

namespace kivo::mcp {

bool is_prefix(const Json& longer, const Json& shorter);

// What both have alike, up to the first difference.
Json common_start(const Json& one, const Json& other);

Json tail(const Json& history, size_t from);

// The second history behind the first, with versions that follow those.
Json appended(const Json& history, const Json& more);

}  // namespace kivo::mcp
