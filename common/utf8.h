#pragma once

#include <string_view>

namespace kivo {

// Whether the text is well-formed UTF-8: no cut or overlong sequence, no surrogate.
bool is_utf8(std::string_view text);

}  // namespace kivo
