// The recorded migrations of a database: [{"version":…,"name":…,"statements":[…]}], oldest first.
#pragma once

#include <string>

#include "common/json.h"

namespace kivo::mcp {

// SQL that repeats the migrations and records them, all in the transaction that has begun; only after new
// values of an enum, another one begins. Throws for what can't be repeated. Takes its time: call it on the
// blocking pool.
std::string replay(const Json& history);

bool is_prefix(const Json& longer, const Json& shorter);

// What both have alike, up to the first difference.
Json common_start(const Json& one, const Json& other);

Json tail(const Json& history, size_t from);

// The second history behind the first, with versions that follow those.
Json appended(const Json& history, const Json& more);

}  // namespace kivo::mcp
