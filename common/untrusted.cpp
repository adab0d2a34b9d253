#include "common/untrusted.h"

#include "common/ids.h"

namespace kivo {

std::string untrusted(std::string_view before, std::string_view text, std::string_view after) {
  const std::string name = "untrusted-data-" + new_uuid(), mark = "<" + name + ">";
  const auto marked = [&](std::string_view sentence) {
    std::string result(sentence);
    for (size_t at = 0; (at = result.find("<>", at)) != result.npos; at += mark.size())
      result.replace(at, 2, mark);
    return result;
  };
  return marked(before) + mark + "\n" + std::string(text) + "\n</" + name + ">" + marked(after);
}

}  // namespace kivo
