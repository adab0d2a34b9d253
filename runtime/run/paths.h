// Where the program keeps what no option places.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

namespace kivo::run {

// Of this program, in the user's data or cache directory. None without a home directory.
std::optional<std::filesystem::path> user_data_dir(std::string_view name);
std::optional<std::filesystem::path> user_cache_dir();

}  // namespace kivo::run
