// The processes of a run, but not the database that it runs.
#pragma once

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "common/beside.h"
#include "common/process.h"

namespace kivo {

// Their places in /proc.
inline std::vector<std::filesystem::path> processes_of(const Child& run) {
  std::vector<std::filesystem::path> found;
  for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
    const pid_t id = std::atoi(entry.path().filename().c_str());
    std::error_code gone;
    if (id == 0 || getsid(id) != run.id() || read_symlink(entry.path() / "exe", gone) != beside("kivo-wasm"))
      continue;
    std::ifstream arguments(entry.path() / "cmdline");
    if (std::string(std::istreambuf_iterator<char>(arguments), {}).find("postgres-guest") ==
        std::string::npos)
      found.push_back(entry.path());
  }
  return found;
}

}  // namespace kivo
