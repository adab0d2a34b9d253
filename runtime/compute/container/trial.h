// Whether this system lets containers start. Some forbid what they are made of.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace kivo::compute {

// What the system forbids, or nothing. Takes some hundredths of a second: a process of its own tries it.
std::optional<std::string> container_obstacle(const std::filesystem::path& kivo_wasm = "/proc/self/exe");

// That process's side, `kivo-wasm compute-trial DIRECTORY`. Throws an Error that tells the obstacle.
void try_container(const std::filesystem::path& directory);

}  // namespace kivo::compute
