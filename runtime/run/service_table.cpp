/*
 * Builds the table of services: for each guest a listener, a launch plan, the routes that lead to
 * it and, for realtime, Storage and Auth, a migration. PostgREST, Storage and Auth are compiled in
 * the background and run on threads of this process; realtime and the compute apps run in child
 * processes. The listeners belong to the table, and the plans hold only borrowed descriptors, so
 * the table has to outlive what it launches. A guest that this build doesn't carry is reported and
 * gets no route.
 */
#include "runtime/run/service_table.h"

#include <fcntl.h>

#include <future>

#include "common/clock.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/http/server.h"
#include "common/print.h"
#include "runtime/run/paths.h"
#include "runtime/services/artifacts.h"
#include "runtime/services/child.h"
#include "runtime/services/say.h"
#include "runtime/services/spread.h"

namespace kivo::run {
namespace {

namespace fs = std::filesystem;
using services::GuestProgram;
using services::say;
using services::ServicePlan;

// Compiles in the background. None if this build doesn't carry the guest.
std::future<std::optional<engine::Module>> load(const char* name, std::optional<fs::path> cache_dir) {
  // The path is captured by value, because the task may outlast the caller's copy; the name stays
  // a pointer and must be a literal. A failure to load comes out of get().
  return std::async(std::launch::async, [=]() -> std::optional<engine::Module> {
    const services::Artifact* artifact = services::find_artifact(name);
    if (!artifact) return std::nullopt;
    return services::load_module(*artifact, engine::with_all, cache_dir);
  });
}

// Of a guest and the files that it brings.
std::string digest(std::initializer_list<const char*> names) {
  // Artifacts that this build lacks are left out. Two digests are joined by a space, so a change
  // in either the program or its image changes the text.
  std::string text;
  for (const char* name : names)
    if (const services::Artifact* artifact = services::find_artifact(name))
      text += (text.empty() ? "" : " ") + std::string(artifact->digest);
  return text;
}

// The name doubles as the guest's first argument, the place of argv[0]; further arguments go
// behind it. The certificates are mounted as their whole parent directory, read-only.
GuestProgram guest(std::string name, engine::Module program, services::Environment environment,
                   const Surroundings& run) {
  GuestProgram made{.name = name,
                    .program = std::move(program),
                    .arguments = {name},
                    .environment = std::move(environment)};
  if (run.certificates) made.read_only_dirs = {{run.certificates->parent_path(), certificates_mount}};
  return made;
}

// Of the database: the same one always has the same.
std::string database_id(const ServiceTable::Settings& settings) {
  // An embedded database is known by its directory, an external one by its four URLs, so a moved
  // directory or an altered URL makes another identity. Sixteen hex digits keep 64 bits of the
  // hash.
  const Surroundings& run = settings.surroundings;
  std::string text = "embedded database " + run.data_dir.string();
  if (run.data_dir.empty())
    text = "database " + run.urls.auth + "\n" + run.urls.postgrest + "\n" + run.urls.realtime + "\n" +
           run.urls.storage;
  return crypto::to_hex(crypto::sha256(text)).substr(0, 16);
}

}  // namespace

ServiceTable::ServiceTable(Executor loop, const Settings& settings) : loop_(loop) {
  // All three compilations start before any is waited for, so they overlap with each other and
  // with the work on realtime and the apps. The services are still added in a fixed order, which
  // is also that of the migrations: Zazeduvo, Storage, Auth.
  auto postgrest = load("postgrest.wasm", settings.cache_dir);
  auto storage = load("storage.wasm", settings.cache_dir);
  auto auth = load("auth.wasm", settings.cache_dir);
  auto missing = [](const char* label, const char* path) {
    say(std::string(label) + " is not bundled in this build; " + path + " returns 404");
  };
  // The module is only looked up here, since the child process loads it itself.
  if (services::find_artifact("realtime.wasm"))
    add_realtime(settings);
  else
    missing("Zazeduvo", "/realtime/v1");
  add_apps(settings);
  if (auto program = postgrest.get())
    add_postgrest(settings, *program);
  else
    missing("PostgREST", "/rest/v1");
  if (auto program = storage.get())
    add_storage(settings, *program);
  else
    missing("Storage", "/storage/v1");
  if (auto program = auth.get())
    add_auth(settings, *program);
  else
    missing("Auth", "/auth/v1");
}

ServiceTable::Port ServiceTable::listen() {
  // Ports are numbered by the count of listeners so far: the first gets 1, the next 2. Because
  // listeners are only added, no number comes twice. The short path keeps the socket's address
  // within its small limit.
  http::Listener listener({sockets_.short_path(), std::uint16_t(listeners_.size() + 1)});
  listeners_.push_back(listener.release());
  return {listener.address(), listeners_.back().get()};
}

// Each route lists the database first, if this run has one, and then its own service. With an
// external database there is no such state, and the route depends on the service alone.
void ServiceTable::add(ServicePlan plan, std::vector<services::Route> routes, const Settings& settings) {
  services_.push_back(std::make_unique<services::Service>(loop_, std::move(plan)));
  for (services::Route& route : routes) {
    if (settings.database) route.needs.push_back(settings.database);
    route.needs.push_back(services_.back()->state());
    routes_.push_back(std::move(route));
  }
}

void ServiceTable::add_realtime(const Settings& settings) {
  // The child is told this path and refuses to start without it, so the directory has to exist
  // before the plan is written.
  scratch_.emplace();
  const Port port = listen();
  services::ChildPlan child{
      .cache_dir = settings.cache_dir,
      .command = {"realtime-guest"},
      .variables = {{"KIVO_REALTIME_SCRATCH", scratch_->path()}},
      .configuration = realtime_environment(settings.surroundings),
      .descriptors = {{3, port.listener}},
  };
  // Two routes share one listener: what lies below /realtime/v1/api is sent to /api, the rest of
  // /realtime/v1 to /socket.
  add({.name = "realtime",
       .label = "Zazeduvo",
       .idle_limit = settings.options.realtime_idle_stop,
       .launch = services::in_child(loop_, child),
       .listener = port.listener},
      {{.prefix = "/realtime/v1/api", .replacement = "/api", .service = port.address, .host = realtime_host},
       {.prefix = "/realtime/v1", .replacement = "/socket", .service = port.address, .host = realtime_host}},
      settings);
  // The migration reuses the child's plan. The variable makes realtime-guest choose migrate_only
  // and leave descriptor 3 alone, which is why the descriptors can go.
  child.variables["KIVO_REALTIME_MIGRATE"] = "1";
  child.descriptors.clear();
  migrations_.push_back(
      {"Zazeduvo", digest({"realtime.wasm", "realtime.img"}), services::in_child(loop_, child)});
}

void ServiceTable::add_apps(const Settings& settings) {
  const std::vector<ComputeApp>& apps = settings.options.compute_apps;
  if (apps.empty()) return say("Compute is off (no --compute-app); /compute/v1 returns 404");
  if (!settings.database)
    say("Compute has the services through the proxy but no database access with --db-url");
  const AppSurroundings surroundings = app_surroundings(settings.surroundings);
  // Asked once for all apps but thrown inside the loop, so that in a desktop run each app gets the
  // message in its own log.
  const auto obstacle = compute::obstacle();
  for (const ComputeApp& app : apps) {
    try {
      if (obstacle) throw Error("--compute-app: this system lets no container start: " + *obstacle);
      add_app(app, surroundings, settings);
    } catch (const Error& error) {
      // Outside the desktop application one bad app ends the whole start.
      if (!settings.surroundings.desktop) throw;
      // A project doesn't stand still for one of its functions, whose log gets this.
      print_line("compute[" + app.name + "]: " + error.what());
      // An error with a system number is told in the system's words, for example "No such file or
      // directory" for ENOENT. The others are too particular for that and point to the log.
      troubles_[app.name] =
          error.number() ? std::generic_category().message(error.number()) : "its log says why";
    }
  }
}

void ServiceTable::add_app(const ComputeApp& app, const AppSurroundings& surroundings,
                           const Settings& settings) {
  // Apps need real files even without a cache directory. If the one among the temporary files
  // isn't ours alone, the directory of the sockets takes its place.
  const fs::path cache = settings.cache_dir ? *settings.cache_dir : temporary_cache_dir(sockets_.path());
  const bool desktop = settings.surroundings.desktop.has_value();
  // A desktop run keeps the prepared apps in the current directory, other runs below the cache;
  // the shared cache itself is the same for both.
  const compute::Workshop workshop{
      .directory = desktop ? fs::current_path() / "compute-cache" : cache / "compute",
      .cache = cache,
      .runtimes = settings.options.compute_runtimes,
      .environment = surroundings.environment};
  layers_.push_back(compute::prepare_app(app, settings.options.compute_env, workshop));
  const Port port = listen();
  // layers_.back() is what was prepared for this very app just above, so nothing may be appended
  // in between.
  services::ChildPlan child = compute::guest_of(app, layers_.back(), database_id(settings),
                                                settings.options.compute_memory_mb, surroundings.ways);
  child.cache_dir = settings.cache_dir;
  child.descriptors = {{3, port.listener}};
  // The route names its function only in a desktop run that has a database; otherwise the name
  // stays empty.
  add({.name = "compute-" + app.name,
       .label = "Compute " + app.name,
       .idle_limit = settings.options.compute_idle_stop,
       .launch = services::in_child(loop_, child),
       .listener = port.listener,
       .app = true},
      {{.prefix = "/compute/v1/" + app.name,
        .replacement = "",
        .service = port.address,
        .function = desktop && settings.database ? app.name : ""}},  // not of one that is only prepared
      settings);
}

void ServiceTable::add_postgrest(const Settings& settings, engine::Module module) {
  const Port port = listen();
  GuestProgram program =
      guest("postgrest", module, postgrest_environment(settings.surroundings), settings.surroundings);
  program.listeners = {port.listener};
  ServicePlan plan{.name = "postgrest",
                   .label = "PostgREST",
                   .idle_limit = settings.options.postgrest_idle_stop,
                   .launch = {},
                   .listener = port.listener};
  // With a database of our own, the guest gets a second listener for its admin address, and
  // readiness is asked there rather than on the port that serves requests.
  if (settings.database) {
    const Port admin = listen();
    program.listeners.push_back(admin.listener);
    // The lambda is mutable because it counts down its own copy of the hooks. With unready_starts
    // at 2, the first two calls give a path that never becomes ready, limited to 3 seconds unless
    // held is set, and the third gives the ordinary check.
    plan.readiness = [admin, hooks = settings.hooks]() mutable {
      services::Readiness readiness{.address = admin.address};
      if (hooks.unready_starts == 0) return readiness;
      --hooks.unready_starts;
      readiness.path = "/test-never-ready";
      if (!hooks.held) readiness.limit = std::chrono::seconds(3);
      return readiness;
    };
  }
  plan.launch = services::spread(services::on_thread(loop_, program));
  add(std::move(plan), {{.prefix = "/rest/v1", .replacement = "", .service = port.address}}, settings);
}

void ServiceTable::add_storage(const Settings& settings, engine::Module module) {
  // The guest learns both port numbers through its environment, so the listeners have to exist
  // before the program is described. They must also stand in this order in its list.
  const Port port = listen(), admin = listen();
  GuestProgram program = guest(
      "storage", module, storage_environment(settings.surroundings, port.address.port, admin.address.port),
      settings.surroundings);
  program.listeners = {port.listener, admin.listener};
  if (const services::Artifact* files = services::find_artifact("storage.img"))
    program.image_dirs = {{services::load_image(*files, settings.cache_dir), "/"}};
  const std::optional<fs::path> objects =
      settings.options.storage_dir ? settings.options.storage_dir : user_data_dir("storage");
  if (!objects) throw Error("no directory for Storage's objects (set --storage-dir or HOME)");
  // The check judges the permissions as they were found, so it has to come before private_dir.
  within("--storage-dir", [&] { check_dir(*objects); });
  files::private_dir(*objects);
  program.writable_dirs = {{*objects, "/data"}};
  // The desktop application gives each project a folder of its own, which may move.
  if (!settings.surroundings.desktop)
    program.environment.emplace_back("KIVO_DATABASE", database_id(settings));
  // What was begun there before, no run is writing any more.
  storage_lock_ = Fd(open(objects->c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  // The lock can be had only if no other run holds it, and then the guest is told since when it is
  // alone, in milliseconds. If another run is there, the variable is missing.
  if (files::try_lock(storage_lock_))
    program.environment.emplace_back("KIVO_ALONE_SINCE", std::to_string(unix_microseconds() / 1000));
  // From here on the lock is shared, so that several runs can use the directory together, while
  // each of them keeps a later one from believing itself alone. It lasts as long as storage_lock_.
  files::lock(storage_lock_, files::Lock::shared);
  // The codes 130 and 143 are 128 plus SIGINT and SIGTERM: a guest that was told to stop has not
  // failed.
  add({.name = "storage",
       .label = "Storage",
       .idle_limit = settings.options.storage_idle_stop,
       .launch = services::on_thread(loop_, program),
       .listener = port.listener,
       .good_codes = {0, 130, 143}},
      {{.prefix = "/storage/v1", .replacement = "", .service = port.address}}, settings);
  // A value that is already there is removed first, so that the variable occurs once. The
  // migration keeps the directories and the rest of the environment, but listens to nothing.
  std::erase_if(program.environment, [](const auto& entry) { return entry.first == "STORAGE_MIGRATE_ONLY"; });
  program.environment.emplace_back("STORAGE_MIGRATE_ONLY", "true");
  program.listeners.clear();
  migrations_.push_back(
      {"Storage", digest({"storage.wasm", "storage.img"}), services::on_thread(loop_, program)});
}

void ServiceTable::add_auth(const Settings& settings, engine::Module module) {
  const Port port = listen();
  GuestProgram program =
      guest("auth", module, auth_environment(settings.surroundings), settings.surroundings);
  program.listeners = {port.listener};
  add({.name = "auth",
       .label = "Auth",
       .idle_limit = settings.options.auth_idle_stop,
       .launch = services::on_thread(loop_, program),
       .listener = port.listener,
       .starts_at_once = true},  // and sends the mails that were promised
      {{.prefix = "/auth/v1", .replacement = "", .service = port.address}}, settings);
  // The migration is the same guest with the arguments "auth" and "migrate". It needs no listener,
  // and its digest covers the program alone, as no image comes with it.
  program.arguments.push_back("migrate");
  program.listeners.clear();
  migrations_.push_back({"Auth", digest({"auth.wasm"}), services::on_thread(loop_, program)});
}

}  // namespace kivo::run
