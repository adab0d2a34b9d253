#pragma once

#include <string>
#include <string_view>

namespace kivo {

// A random UUID (version 4): "0d5c1f3e-8a52-4b0e-9c7d-2f6a3b1e4c55".
std::string new_uuid();

// Whether the text is a UUID of any version in exactly that form, in lower case.
bool is_uuid(std::string_view text);

}  // namespace kivo
