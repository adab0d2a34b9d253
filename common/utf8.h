// What people write, in all languages. See text.h for what programs write.
#pragma once

#include <string>
#include <string_view>

namespace kivo {

// Bytes of the white space character that the text begins with; 0 when it begins with another one. People
// paste more kinds of it than ASCII has.
size_t leading_space(std::string_view text);

// The text without white space at its end, or at both ends.
std::string_view trim_end(std::string_view text);
std::string_view trim(std::string_view text);

// With small letters in place of capital ones, whatever the language.
std::string lower_case(std::string_view text);

}  // namespace kivo
