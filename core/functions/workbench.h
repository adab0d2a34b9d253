// A runtime that serves one function for the application alone, out of a folder that goes afterwards.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "common/async/watched.h"
#include "core/supervision/runtime.h"

namespace kivo::functions {

struct Workbench {
  std::filesystem::path runtime_program;
  std::filesystem::path cache_directory;
  std::filesystem::path folder;
  std::shared_ptr<installation::Telemetry> telemetry;
  std::string project;                    // whose log gets what the function prints
  std::string function_api_url;           // what the function takes for the project's own
  std::string function_client;            // as a Launch has it
  supervision::FunctionLaunch functions;  // the first one is asked
};

// Asks the function for a path. A status other than one of success is an error: the reason that the
// function gives, else this one.
using Ask = std::function<Task<std::string>(std::string path, size_t limit, Error refused)>;

// Starts the runtime, lets `work` ask, and ends it again whatever happened.
Task<> use(Workbench bench, Checkpoint check, std::function<Task<>(Ask)> work);

}  // namespace kivo::functions
