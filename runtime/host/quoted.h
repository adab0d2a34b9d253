#pragma once

#include <string>
#include <string_view>

namespace kivo::host {

// In double quotes, with whatever wouldn't print escaped: for messages.
std::string in_quotes(std::string_view text);

}  // namespace kivo::host
