#pragma once

#include <string>
#include <string_view>

namespace kivo {

// One line for people, on standard error. Lines of several threads don't mix, line breaks
// inside become spaces, and a failure to print never matters.
void print_line(std::string_view line);

// Makes spaces of what would command a terminal: strangers' requests stand in what programs print. Lines
// stay.
void tame(std::string& text);

// Opens those of the descriptors 0, 1 and 2 that are closed, at the start of a program. Else
// files of ours would get their numbers, and with them what is meant for people.
void open_standard_streams();

}  // namespace kivo
