// How a project's edge functions come, change and go. A project that runs is started anew for each change,
// and whatever fails, everything is as it was.
#pragma once

#include "common/async/watched.h"
#include "core/clerks/clerks.h"
#include "core/projects/manager.h"

namespace kivo::projects {

// Who asked for the change: may he still, and what does he want to know?
struct Requester {
  Checkpoint check = []() -> Task<> { co_return; };
  std::function<void(const std::string& phase)> report = [](const std::string&) {};
  std::shared_ptr<void> room = nullptr;  // for what was uploaded, until that lies on the disk
};

// A function with its sources, as a clerk has unpacked them. Throws "Function not found".
Task<clerks::Answer<clerk::FunctionSource>> read_function(const Manager& manager, std::string project,
                                                          std::string name,
                                                          clerk::FunctionSource question = {});

// The same as a value, for whoever takes it elsewhere.
Task<Json> unpack_function(const Manager& manager, std::string project, std::string name);

// By which its version is told from others: the "sourceHash" of the above.
inline constexpr const char* no_function = "none";  // where there is none
Task<std::string> function_hash(const Manager& manager, std::string project, std::string name);

// Takes a function in, or a new version of it, and gives its record. `expected` is the hash of the version
// that it replaces; without one it replaces any.
Task<Json> deploy_function(std::shared_ptr<Manager> manager, std::string project, Json upload,
                           std::optional<std::string> expected, Requester requester);

Task<> delete_function(std::shared_ptr<Manager> manager, std::string project, std::string name,
                       std::string expected, Requester requester);

// Switches the project's functions on or off. `revision` is that of the settings which the client saw.
Task<functions::Settings> save_function_settings(std::shared_ptr<Manager> manager, std::string project,
                                                 bool enabled, std::uint64_t revision, Requester requester);

// Sets a secret that all of the project's functions get, or removes it.
Task<> save_function_secret(std::shared_ptr<Manager> manager, std::string project, std::string name,
                            std::optional<std::string> value, std::uint64_t revision, Requester requester);

}  // namespace kivo::projects
