// Where the program keeps what no option places.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

namespace kivo::run {

// Of this program, in the user's data directory. None without a home.
std::optional<std::filesystem::path> user_data_dir(std::string_view name);

// The directory that was chosen, else that in the user's cache directory. None without a home, which it says.
std::optional<std::filesystem::path> find_cache_dir(const std::optional<std::filesystem::path>& chosen);

// For what has to lie in files even without a cache directory: one among the temporary files, where it is
// ours alone, else `otherwise`.
std::filesystem::path temporary_cache_dir(const std::filesystem::path& otherwise);

// What the program is given to write into, it closes to other users. Throws where that would take away
// something that they can read now: a directory that holds files and isn't closed yet.
void check_dir(const std::filesystem::path& path);

}  // namespace kivo::run
