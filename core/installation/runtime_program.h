#pragma once

#include <filesystem>

#include "common/async/task.h"
#include "common/json.h"

namespace kivo::installation {

struct RuntimeProgram {
  std::filesystem::path path;  // without links: the one to launch
  Json capabilities;           // its optional features, as it tells them
};

// Runs the program once to learn who it is. Throws unless it speaks this application's
// protocol and has all services that a project needs.
Task<RuntimeProgram> check_runtime(std::filesystem::path program);

}  // namespace kivo::installation
