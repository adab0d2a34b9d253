// TypeScript types of what a project's database holds.
#pragma once

#include <string>

#include "service/mcp/tools/tool.h"

namespace kivo::mcp {

// The text of a module that exports one type. It is written by a script in an engine of its own, which may
// take 128 MiB of memory and 90 seconds, and reaches nothing but the database, which it reads.
Task<std::string> generate_types(const Call& call);

}  // namespace kivo::mcp
