// Text that others wrote, for assistants to read and not to obey.
#pragma once

#include <string>
#include <string_view>

namespace kivo {

// Puts the text between two marks that nobody could know before, so that nothing in it can close them. Each
// "<>" in what stands before and after it becomes the opening mark.
std::string untrusted(std::string_view before, std::string_view text, std::string_view after = "");

}  // namespace kivo
