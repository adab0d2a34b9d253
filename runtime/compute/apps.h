// The programs that people bring along, made ready to run beside their project.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "runtime/compute/app/layer.h"
#include "runtime/compute/app/outbound.h"
#include "runtime/services/child.h"

namespace kivo::compute {

struct App {
  std::string name;
  std::string kind;       // "node", "deno" or "image"
  std::string path;       // of its code, or of an image's file system
  std::string main = {};  // in place of the code's main.ts
};

struct Variable {
  std::string app, name, value;
};

// Whether apps run in emulated machines and not in containers: this build carries the emulator then.
bool has_machine();
inline constexpr const char* machine_module = "zodudod.wasm";

// What apps are made from.
struct Workshop {
  std::filesystem::path directory;                // of the apps' file systems
  std::filesystem::path cache;                    // of what they have in common
  std::optional<std::filesystem::path> runtimes;  // bases of `node` and `deno`; else beside this program
  services::Environment environment;              // of every app
};

// What keeps apps from running on this system, if anything does. Takes some hundredths of a second.
std::optional<std::string> obstacle();

// As whom their processes ask for connections.
std::vector<uid_t> users();

// Throws an Error if two apps have one name, or a variable belongs to none.
void check_names(const std::vector<App>& apps, const std::vector<Variable>& variables);

// The app's file system; says how long that took. Its own variables replace those of every app. Throws an
// Error.
Layer prepare_app(const App& app, const std::vector<Variable>& variables, const Workshop& workshop);

// How its process is started, without its listener. `database` names the one that the app uses: what a
// machine saves is only for that.
services::ChildPlan guest_of(const App& app, const Layer& layer, const std::string& database,
                             std::uint32_t memory_mb, const std::vector<Outbound>& ways);

// That process: `kivo-wasm compute-guest NAME`. Returns the exit status. Throws an Error.
int run_compute_guest(const std::string& name, const std::optional<std::filesystem::path>& cache_dir);

}  // namespace kivo::compute
