// What this program sets in a database's own configuration file: its user may set it differently, there or
// with ALTER SYSTEM.
#pragma once

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

namespace kivo::postgres {

// Keeps the settings in a marked block at the beginning of postgresql.conf, so that the user's own hold over
// them; without any, there is none. All else in the file stays as it is. Throws an Error, and leaves the file
// alone, when the marks don't match.
void keep_settings(const std::filesystem::path& data_dir,
                   const std::vector<std::pair<std::string, std::string>>& settings);

}  // namespace kivo::postgres
