// The tables of files, made where they are missing. Older ones and their rows stay as they are.
#pragma once

#include <string_view>

namespace kivo::guests::storage {

extern const std::string_view schema;

}  // namespace kivo::guests::storage
