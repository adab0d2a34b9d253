#pragma once

#include <filesystem>

namespace kivo {

// What lies under that name in the folder of the program that runs, such as another program of ours.
inline std::filesystem::path beside(const char* name) {
  return std::filesystem::read_symlink("/proc/self/exe").parent_path() / name;
}

}  // namespace kivo
