// How a database's values are written as JSON.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kivo::clerk {

// Appends the value that the database writes as `text`. `type` is its type's number in the database. Truth
// values, numbers, JSON, bytes, circles and lists become what they are; whole numbers that a page couldn't
// hold exactly and everything else become texts. Throws an Error for a text that the type doesn't have.
void append_value(std::string& json, std::uint32_t type, std::string_view text);

// Appends a JSON text. Bytes that are not UTF-8 become U+FFFD.
void append_text(std::string& json, std::string_view text);

}  // namespace kivo::clerk
