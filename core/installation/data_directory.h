// The folder that holds all of a user's projects, and at its top the registry.
#pragma once

#include <filesystem>

#include "common/fd.h"

namespace kivo::installation {

// Makes it where it's missing. Takes an existing one only if it belongs to this user, and is empty or has a
// registry; any other is refused and stays as it is.
void take_data_directory(const std::filesystem::path& path);

// Takes it, too, and keeps other instances away until the result is dropped.
Fd lock_data_directory(const std::filesystem::path& path);

// Whether there is a project's folder. The registry is older than any of them.
bool has_projects(const std::filesystem::path& data_directory);

}  // namespace kivo::installation
