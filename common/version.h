#pragma once

#include <string_view>

namespace kivo {

inline constexpr std::string_view version = "0.11.4";

}  // namespace kivo
