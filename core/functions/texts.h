// The programs that run around a function's own.
#pragma once

#include <string>
#include <string_view>

namespace kivo::functions {

// Serves the function whose first file is `entrypoint`, and answers who has the token `probe` by itself.
std::string serving_program(std::string_view entrypoint, std::string_view probe);

// Brings what a function imports, and hands it over.
std::string_view preparing_program();

}  // namespace kivo::functions
