// The tables of accounts, made where they are missing. Older ones and their rows stay as they are.
#pragma once

#include <string_view>

namespace kivo::guests::auth {

extern const std::string_view schema;

}  // namespace kivo::guests::auth
