#pragma once

#include "api/mcp/tools/tool.h"

namespace kivo::mcp {

// Runs the queries of a notebook one after another, all of them or the `cells` that the call names, and gives
// what became of each, as the text of a JSON array. Each one may go as far as the caller may at that moment.
Task<std::string> run_cells(const Call& call, const Json& notebook);

}  // namespace kivo::mcp
