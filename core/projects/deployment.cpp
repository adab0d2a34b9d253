// How a function comes into a project: it is made ready beside it, put in its place, tried, and only then
// does it count.
#include <cerrno>

#include "common/async/blocking.h"
#include "common/clock.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/http/client.h"
#include "common/ids.h"
#include "core/functions/preparation.h"
#include "core/functions/prepared.h"
#include "core/functions/source.h"
#include "core/functions/texts.h"
#include "core/projects/function_change.h"
#include "core/records/rules.h"

namespace kivo::projects {
namespace fs = std::filesystem;
using functions::Source, functions::Tree;
using namespace std::chrono_literals;
namespace {

constexpr auto longest_startup = 330s;

// Where a version is made; it goes with its owner.
class Workplace {
 public:
  explicit Workplace(const fs::path& data) {
    const fs::path folder = data / "function-preparations";
    files::private_dir(folder);
    path = folder / ("prepare-" + new_uuid().substr(0, 6));
    files::private_dir(path);
  }
  ~Workplace() {
    std::error_code ignored;
    fs::remove_all(path, ignored);
  }
  fs::path path;
};

void flush_all(const fs::path& folder) {
  for (const auto& entry : fs::recursive_directory_iterator(folder))
    if (entry.is_regular_file()) files::flush(files::private_file(entry.path()));
}

void move_folder(const fs::path& from, const fs::path& to) {
  std::error_code error;
  fs::rename(from, to, error);
  if (error.value() == EXDEV) {  // the project lies on a disk of its own
    fs::copy(from, to, fs::copy_options::recursive);
    flush_all(to);
  } else if (error) {
    throw Error::system("cannot move " + from.string(), error.value());
  }
  files::flush_directory(to.parent_path());
}

Json entry_of(const Source& source, const Json& previous, const std::string& generation,
              const std::string& probe) {
  const std::uint64_t now = unix_seconds() * 1000;
  const Json version = json::member(previous, "version");
  Json entry = {{"id", previous.is_object() ? previous.value("id", Json()) : Json(new_uuid())},
                {"slug", source.name},
                {"name", source.name},
                {"status", "ACTIVE"},
                {"version", version.is_number_unsigned() ? version.get<std::uint64_t>() + 1 : 1},
                {"created_at", previous.is_object() ? previous.value("created_at", Json()) : Json(now)},
                {"updated_at", now},
                {"verify_jwt", source.verify_jwt},
                {"entrypoint_path", source.entrypoint},
                {"import_map", source.import_map.has_value()},
                {"generation", generation},
                {"probe", probe}};
  if (source.import_map) entry["import_map_path"] = *source.import_map;
  return entry;
}

// The first request that a new version gets, on the way that all take.
Task<> probe(std::shared_ptr<Manager> manager, std::string project, std::string name, std::string token) {
  const auto connections = co_await manager->internal_connections(project);
  http::Request request = {.target = "/functions/v1/" + name + "/"};
  request.headers.set("host", connections.api_url.substr(connections.api_url.find("//") + 2));
  request.headers.set("apikey", connections.anon_key);
  request.headers.set("authorization", "Bearer " + connections.anon_key);
  request.headers.set("x-kivo-function-probe", token);
  const http::Client client({.head_time = longest_startup});
  std::optional<http::Response> response;
  const auto failure = co_await outcome(at_most(
      longest_startup, store(client.send({"127.0.0.1", manager->api_port()}, std::move(request)), response)));
  if (failure && failure->code() == "timed_out")
    throw Error("Function startup timed out after " + time_span(longest_startup));
  if (failure) throw *failure;
  if (response->status != 204) throw named_error("function_not_started");
}

// Everything that takes long, while the project and its functions go on as they are.
Task<> prepare(Manager& manager, std::string project, const Source& source, fs::path root, fs::path version,
               Checkpoint check) {
  std::optional<Permits::Permit> taken;
  co_await watched(check, store(manager.preparations().take(project), taken));
  const auto lease = co_await blocking([&] { return manager.addon().lease(); });
  const auto connections = co_await manager.internal_connections(project);
  co_await functions::prepare(
      {.runtime_program = manager.installation()->runtime.path,
       .cache_directory = manager.installation()->cache(),
       .folder = root,
       .telemetry = manager.installation()->telemetry,
       .project = project,
       .function_api_url = connections.api_url,
       .function_client = gateway::function_address(manager.installation()->registry.get(project).sql_port),
       .functions = {.addon = manager.addon().folder(), .lease = lease}},
      version, source.name, source.entrypoint, check);
}

void require_functions(const Manager& manager, const std::string& project, const char* advice) {
  if (!manager.runs_functions(project)) throw named_error("addon_required", advice);
}

}  // namespace

Task<Json> deploy_function(std::shared_ptr<Manager> manager, std::string project, Json upload,
                           std::optional<std::string> expected, Requester requester) {
  const Checkpoint check = while_open(manager, requester.check);
  co_await check();
  Source source = co_await blocking([&] {
    require_functions(*manager, project, ": install the runtime and enable functions for this project");
    return functions::read_source(std::move(upload));
  });
  const auto workplace = co_await blocking(
      [&] { return std::make_shared<Workplace>(manager->installation()->registry.data_directory()); });
  const std::string generation = new_uuid(), token = secrets::random_secret();
  const fs::path version = workplace->path / generation;
  co_await blocking([&] {
    functions::lay_out(source, version);
    source.files = nullptr;
  });
  requester.room = nullptr;
  requester.report("preparing_dependencies");
  co_await prepare(*manager, project, source, workplace->path, version, check);
  co_await blocking([&] {
    flush_all(version / "user");
    files::flush(files::private_file(version / "source.json"));
  });

  const auto turn = co_await manager->turn(project);
  co_await check();
  co_await manager->recover_functions(turn);
  const Tree tree = manager->functions(project);
  const State state = manager->installation()->registry.get(project).state;
  if (state != State::running && state != State::stopped)
    throw Error("Project must be running or stopped to deploy a function");
  if (expected && co_await function_hash(*manager, project, source.name) != *expected)
    throw named_error("function_changed", " concurrently; propagation aborted");
  Json next = co_await blocking([&] {
    require_functions(*manager, project, ": functions were disabled during preparation");
    Json manifest = tree.manifest();
    if (!manifest.contains(source.name) && manifest.size() >= functions::most_functions)
      throw Error("Project function limit reached");
    Json& entry = manifest[source.name];
    if (!manager->claims().functions(project, tree.served().functions.size() + entry.is_null()))
      throw named_error("functions_capacity",
                        ": at most four functions across running projects; stop another project or "
                        "remove a function");
    entry = entry_of(source, entry, generation, token);
    entry["digest"] = functions::digest_of(version);
    return manifest;
  });
  requester.report("activating");
  const auto activate = [&]() -> Task<> {
    co_await blocking([&] {
      files::private_dir(tree.folder());
      move_folder(version, tree.folder() / generation);
    });
    const auto prove = [manager, project, name = source.name, token] {
      return probe(manager, project, name, token);
    };
    co_await apply(*manager, turn, {tree, Tree::Part::functions, std::move(next), prove}, requester, check);
  };
  if (const auto failure = co_await outcome(activate())) {
    if (const auto trouble = co_await outcome(blocking([&] { tree.recover(); }))) throw *trouble;
    const bool restored = manager->installation()->registry.get(project).state == state;
    const std::string end = restored ? sentence_of("deployment_taken_back") + ": "
                                     : sentence_of("project_ended_by_deployment") + ": ";
    within(end + failure->message(), [&] { throw *failure; });
  }
  co_return co_await blocking([&] { return tree.find(source.name).value().record; });
}

}  // namespace kivo::projects
