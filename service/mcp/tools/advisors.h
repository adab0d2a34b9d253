// What is risky or slow in a project's database.
#pragma once

#include "service/mcp/tools/tool.h"

namespace kivo::mcp {

// The lints of a category, "security" or "performance", that found something, each with its findings.
Task<Json> find_lints(const Call& call, const std::string& category);

}  // namespace kivo::mcp
