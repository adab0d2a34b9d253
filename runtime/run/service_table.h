// The services of a run, made from the guests that this program carries.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/async/task.h"
#include "common/fd.h"
#include "runtime/compute/apps.h"
#include "runtime/run/environments.h"
#include "runtime/run/scratch.h"
#include "runtime/run/test_hooks.h"
#include "runtime/services/guest_thread.h"
#include "runtime/services/route.h"
#include "runtime/services/service.h"

namespace kivo::run {

class ServiceTable {
 public:
  struct Settings {
    const Options& options;
    const Surroundings& surroundings;
    std::shared_ptr<services::ServiceState> database;  // the embedded one, else null
    std::optional<std::filesystem::path> cache_dir;
    TestHooks hooks;
  };

  // Starts nothing, but compiles the guests where that wasn't done before. Says which services this build
  // lacks. Throws an Error.
  ServiceTable(Executor loop, const Settings& settings);

  const std::vector<std::unique_ptr<services::Service>>& services() const { return services_; }
  const std::vector<services::Route>& routes() const { return routes_; }

  // Why edge functions aren't among them that should be, by their names.
  const std::map<std::string, std::string>& troubles() const { return troubles_; }

  // What has to be done to a new database first.
  const std::vector<services::MigrationJob>& migrations() const { return migrations_; }

 private:
  struct Port {
    http::Address address;
    int listener;
  };
  Port listen();
  void add(services::ServicePlan plan, std::vector<services::Route> routes, const Settings& settings);
  void add_realtime(const Settings& settings);
  void add_apps(const Settings& settings);
  void add_app(const ComputeApp& app, const AppSurroundings& surroundings, const Settings& settings);
  void add_postgrest(const Settings& settings, engine::Module module);
  void add_storage(const Settings& settings, engine::Module module);
  void add_auth(const Settings& settings, engine::Module module);

  const Executor loop_;
  ScratchDirectory sockets_;  // of the services: on ports they would serve the whole machine, and web pages
  std::vector<Fd> listeners_;
  Fd storage_lock_;                          // on the folder of files, which several runs may share
  std::optional<ScratchDirectory> scratch_;  // of the realtime service
  std::vector<compute::Layer> layers_;       // of apps
  std::vector<std::unique_ptr<services::Service>> services_;
  std::vector<services::Route> routes_;
  std::map<std::string, std::string> troubles_;
  std::vector<services::MigrationJob> migrations_;
};

}  // namespace kivo::run
