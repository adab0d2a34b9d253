#include "clerk/finished.h"

#include "common/error.h"
#include "common/tool_result.h"

namespace kivo::clerk {

std::string finished(const ToolResult& wanted, Json value) {
  constexpr std::size_t largest = 9 << 20;  // sources of functions have 8 MiB
  Json result = wanted.frame;
  result[Json::json_pointer(wanted.place)] = std::move(value);
  if (json::to_text(result).size() > largest)
    throw Error("The result is larger than 8 MiB; select fewer rows or columns");
  return finished_result(std::move(result));
}

}  // namespace kivo::clerk
