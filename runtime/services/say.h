#pragma once

#include <string>

#include "common/print.h"

namespace kivo::services {

// One line of this program, for people.
inline void say(const std::string& line) { print_line("kivo-wasm: " + line); }

}  // namespace kivo::services
