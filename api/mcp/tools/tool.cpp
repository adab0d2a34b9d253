/*
 * Collects the tools of every family by including families.def twice: first to declare the
 * families' functions, then to list them for calling.
 */
#include "api/mcp/tools/tool.h"

namespace kivo::mcp {

#define FAMILY(name) std::vector<Tool> name##_tools();
#include "api/mcp/tools/families.def"
#undef FAMILY

std::vector<Tool> all_tools() {
  std::vector<Tool> all;
  for (const auto family : {
#define FAMILY(name) name##_tools,
#include "api/mcp/tools/families.def"
#undef FAMILY
       })
    for (Tool& tool : family()) all.push_back(std::move(tool));
  return all;
}

}  // namespace kivo::mcp
