#pragma once

#include <string_view>

namespace kivo {

// One line for people, on standard error. Lines of several threads don't mix, line breaks
// inside become spaces, and a failure to print never matters.
void print_line(std::string_view line);

}  // namespace kivo
