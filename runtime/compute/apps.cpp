/*
 * Turns the apps and variables that the user names into a file system for each app and a plan for
 * its process. prepare_app finds the base, merges the variables and has a layer made; without the
 * emulator, prepare_container also unpacks that layer and keeps the variables out of its files.
 * guest_of then hands the layer's directory, its variables and the ways out to the process as
 * configuration. prepare_app passes over variables of other apps, so it is check_names that
 * catches a misspelled one.
 */
#include "runtime/compute/apps.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <set>

#include "common/error.h"
#include "common/text.h"
#include "runtime/compute/container/tree.h"
#include "runtime/compute/container/trial.h"
#include "runtime/services/artifacts.h"
#include "runtime/services/say.h"

namespace kivo::compute {
namespace {

namespace fs = std::filesystem;

// With the error code, a directory that is missing or can't be read counts as one without a
// description, and nothing is thrown.
bool has_description(const fs::path& directory) {
  std::error_code error;
  return fs::is_regular_file(directory / "fs.json", error);
}

fs::path base_of(const App& app, const std::optional<fs::path>& runtimes) {
  if (app.kind == "image") {
    if (has_description(app.path)) return app.path;
    throw Error("no fs.json in " + app.path + " (made by compute/image/build.sh)");
  }
  if (runtimes) return *runtimes / app.kind;
  std::error_code error;
  // If this fails, `program` is empty and `beside` a relative path, so `error` is tested before
  // `beside` is used.
  const fs::path program = fs::read_symlink("/proc/self/exe", error);
  const fs::path beside = program.parent_path() / "compute-runtimes";
  if (!error && has_description(beside / app.kind)) return beside / app.kind;
  const std::string place = error ? "the directory of the binary" : beside.string();
  throw Error(
      "a " + app.kind + " app needs the runtimes' filesystems, and " + place + "/" + app.kind +
      "/fs.json is not there. `compute/runtimes/build.sh " + place +
      "` makes them. Or point --compute-runtimes (KIVO_COMPUTE_RUNTIMES) at a directory with node/ and "
      "deno/");
}

services::Environment environment_of(const App& app, const std::vector<Variable>& variables,
                                     const services::Environment& common) {
  services::Environment own, all;
  for (const Variable& variable : variables)
    if (variable.app == app.name) own.emplace_back(variable.name, variable.value);
  // With A=1 and B=2 for every app and B=3 for this one, the result is A=1, B=3. The app's own
  // come last, and a name given twice among them stays twice.
  for (const auto& entry : common)
    if (std::none_of(own.begin(), own.end(), [&](const auto& set) { return set.first == entry.first; }))
      all.push_back(entry);
  all.insert(all.end(), own.begin(), own.end());
  return all;
}

// Containers run on the layer's files themselves. Those have none of the variables, secrets among them, but
// the one by which the app's start differs.
Layer prepare_container(LayerPlan plan, const fs::path& root, const fs::path& cache) {
  // Taken before the next line drops nearly all of them.
  const std::string variables = exports(plan.environment);
  std::erase_if(plan.environment, [](const auto& entry) { return entry.first != only_cached; });
  const fs::path store = cache / "app-files";
  Layer layer = prepare_layer(plan, root);
  try {
    unpack_tree(layer.directory, store);
  } catch (const Error&) {
    // A fresh layer that can't be unpacked passes the error on; a cached one is discarded and made
    // again, once. The flag is read before the layer is moved away.
    const bool cached = layer.cached;
    discard(std::move(layer));
    if (!cached) throw;
    layer = prepare_layer(plan, root);  // what an earlier run has left was damaged
    unpack_tree(layer.directory, store);
  }
  // Set last, since the layer may have been replaced above.
  layer.variables = variables;
  return layer;
}

}  // namespace

bool has_machine() { return services::find_artifact(machine_module) != nullptr; }

std::optional<std::string> obstacle() {
  if (has_machine()) return std::nullopt;
  return container_obstacle();
}

std::vector<uid_t> users() { return {geteuid(), app_user()}; }

void check_names(const std::vector<App>& apps, const std::vector<Variable>& variables) {
  std::set<std::string> names;
  for (const App& app : apps)
    if (!names.insert(app.name).second) throw Error("--compute-app " + app.name + ": named twice");
  for (const Variable& variable : variables)
    if (!names.count(variable.app))
      throw Error("--compute-env " + variable.app + ": there is no --compute-app of that name");
}

Layer prepare_app(const App& app, const std::vector<Variable>& variables, const Workshop& workshop) {
  const auto begin = std::chrono::steady_clock::now();
  Layer layer = within("--compute-app " + app.name, [&] {
    LayerPlan plan{.base = base_of(app, workshop.runtimes),
                   .code = {},
                   .environment = environment_of(app, variables, workshop.environment),
                   .main = app.main};
    // An image's path is already the base, so there is no code to add.
    if (app.kind != "image") plan.code = app.path;
    const fs::path root = workshop.directory / app.name;
    Layer made = has_machine() ? prepare_layer(plan, root) : prepare_container(plan, root, workshop.cache);
    if (!is_utf8(made.directory.string())) throw Error("the path of the app's filesystem is not UTF-8");
    return made;
  });
  const std::chrono::duration<double> took = std::chrono::steady_clock::now() - begin;
  char seconds[40];
  std::snprintf(seconds, sizeof seconds, "%.2f", took.count());
  // Whole KiB, rounded down: 1535 bytes are shown as 1.
  services::say("compute " + app.name + ": " + (layer.cached ? "cached" : "layered") + " filesystem in " +
                seconds + "s (" + std::to_string(layer.written / 1024) + " KiB written)");
  return layer;
}

services::ChildPlan guest_of(const App& app, const Layer& layer, const std::string& database,
                             std::uint32_t memory_mb, const std::vector<Outbound>& ways) {
  // Each database has its own snapshot file in the layer's directory, so that two of them don't
  // share what a machine has saved.
  return {.cache_dir = {},
          .command = {"compute-guest", app.name},
          .variables = {},
          .configuration = {{"FS_DIR", layer.directory},
                            {"SNAPSHOT_PATH", layer.directory / ("snapshot-" + database)},
                            {"MEMORY_MB", std::to_string(memory_mb)},
                            {"EGRESS", to_text(ways)},
                            {"VARIABLES", layer.variables}},
          .descriptors = {},
          .reports = 4};
}

}  // namespace kivo::compute
