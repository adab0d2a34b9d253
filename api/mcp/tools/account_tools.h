// What other families need of the account tools.
#pragma once

#include <string>

namespace kivo::mcp {

// What confirm_cost gives for a new "project" or "branch", and what their tools want to see.
std::string cost_id(const std::string& type);

// Throws unless the identifier is that one.
void require_cost_id(const std::string& given, const std::string& type);

}  // namespace kivo::mcp
