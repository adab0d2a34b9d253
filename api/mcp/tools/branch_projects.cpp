/*
 * Carries out what the branch tools need in projects' databases and edge functions. Questions
 * about a database go through ask() to a clerk, with the port and password that database() finds
 * for a running project. create() makes a temporary project and fills it by apply(), and removes
 * it again if that fails. Functions go through the manager instead; copying them compares their
 * hashes with those that the caller read by functions(), so the caller has to read these first.
 */
#include "api/mcp/tools/branch_projects.h"

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/error.h"
#include "common/foreign_json.h"
#include "core/clerks/clerks.h"
#include "core/projects/functions.h"

namespace kivo::mcp {
namespace {

using namespace std::chrono_literals;

constexpr auto longest_answer = 11min;  // a clerk gives a migration ten

template <class Question>
Task<http::Body> ask(const Services& services, std::string project, Question question,
                     std::string text = "") {
  // The clerk is held until it has answered. Project, question and text are taken by value,
  // because a coroutine may go on after the caller's temporaries are gone; the services are a
  // reference and have to outlive it.
  clerks::Clerk clerk = co_await services.manager->installation()->clerks->take(std::move(project));
  co_return (co_await clerk.ask(std::move(question), std::move(text), longest_answer)).text;
}

}  // namespace

Task<clerk::Database> BranchProjects::database(std::string id) const {
  projects::Manager& manager = *services_.manager;
  const projects::Project project = manager.installation()->registry.get(id);
  // Asked before the secrets are read, so that a stopped project gives advice on how to go on and
  // not a failed connection.
  if (project.state != projects::State::running)
    throw Error(
        "The project and its branch have to run; start them by restore_project, or ask the user to start "
        "them in the app",
        "not_running");
  // Port and password are looked up for every question, so that neither is kept here beyond a
  // restart or a replaced database.
  const auto secrets =
      co_await blocking([&] { return manager.installation()->secrets->get(project.credential_ref); });
  co_return clerk::Database{project.sql_port, secrets.password};
}

Task<Json> BranchProjects::history(std::string project) const {
  // Shared by all objects of this class: at most two of them work on long histories at once.
  static Permits rooms(2);
  constexpr std::size_t long_history = 1 << 20, most_values = 500'000;
  http::Body found = co_await ask(services_, project, clerk::History{co_await database(project)});
  // The size is known before the text is read, so waiting happens before the memory is used. An
  // object takes one permit at most, however many histories it reads; if it took one for each, two
  // operations could hold one each and wait for each other forever.
  if (found.size() > long_history && !room_) room_ = co_await rooms.take();
  const std::string text = co_await found.text();
  co_return co_await blocking([&] { return json::parse(text, most_values); });
}

Task<std::string> BranchProjects::fingerprint(std::string project) const {
  co_return co_await (co_await ask(services_, project, clerk::Fingerprint{co_await database(project)}))
      .text();
}

Task<std::string> BranchProjects::differences(std::string one, std::string other) const {
  // Both projects have to run, as database() throws for either that doesn't.
  co_return co_await (
      co_await ask(services_, "", clerk::Differences{co_await database(one), co_await database(other)}))
      .text();
}

Task<> BranchProjects::apply(std::string project, Json migrations, std::optional<Expected> expected) const {
  // The expected history goes into the text beside the migrations, the expected fingerprint into
  // the question. Without an expectation the text has no "expected" at all. Histories can be long,
  // so the text is made in blocking().
  const std::string text = co_await blocking([&] {
    Json wanted = {{"migrations", std::move(migrations)}};
    if (expected) wanted["expected"] = expected->history;
    return json::to_text(wanted);
  });
  co_await ask(services_, project,
               clerk::Replay{co_await database(project), expected ? expected->fingerprint : ""}, text);
}

Task<std::string> BranchProjects::create(std::string parent, std::string name, Json history) const {
  projects::Manager& manager = *services_.manager;
  // The new project belongs to its parent's organization, but gets a database password of its own.
  const std::int64_t organization = manager.get(parent).organization_id;
  const std::string project =
      co_await manager.create_temporary({.organization_id = organization,
                                         .public_api_url = {},
                                         .auth = {},
                                         .name = std::move(name),
                                         .database_password = secrets::random_secret()});
  // The error is caught as a value because C++ allows no co_await in a catch block, and the
  // project has to be removed before the error goes on. Whether that removal succeeds is ignored,
  // so that the caller hears of the replay's failure.
  const auto failure = co_await outcome(apply(project, std::move(history)));
  if (!failure) co_return project;
  co_await outcome(remove(project));
  throw Error("Branch migration replay failed: " + failure->message());
}

Task<> BranchProjects::remove(std::string project) const {
  co_await services_.manager->remove(std::move(project));
}

Task<Json> BranchProjects::functions(std::string project) const {
  Json versions = Json::object();
  for (const Json& function :
       co_await blocking([&] { return services_.manager->functions(project).list(); })) {
    // The slug becomes a key of the result and the name to hash by, so an entry without one stops
    // the whole reading; leaving it out would look like a deleted function.
    if (!function.is_object() || !function.value("slug", Json()).is_string())
      throw Error("Invalid function slug");
    const std::string name = function["slug"];
    versions[name] = co_await projects::function_hash(*services_.manager, project, name);
  }
  co_return versions;
}

Task<> BranchProjects::restart(std::string project, bool with_functions) const {
  using Purpose = projects::Manager::Purpose;
  // One turn covers both steps, so that nobody else who waits for the project's turn gets in
  // between stop and start.
  const auto turn = co_await services_.manager->turn(std::move(project));
  co_await services_.manager->stop(turn);
  co_await services_.manager->start(turn, with_functions ? Purpose::service : Purpose::without_functions);
}

Task<> BranchProjects::copy_functions(Copy copy) const {
  // An empty list of names means no function, while no list at all means all of them.
  if (copy.names && copy.names->empty()) co_return;
  const std::shared_ptr<projects::Manager> manager = services_.manager;
  const Json all = co_await blocking([&] { return manager->functions(copy.from).list(); });
  // Only for a target without functions: it takes over that functions are enabled. It is never
  // switched off here, and a target that has functions keeps its setting.
  if (!all.empty() && copy.to_versions.empty()) {
    const auto [source, target] = co_await blocking([&] {
      return std::pair(manager->functions(copy.from).settings(), manager->functions(copy.to).settings());
    });
    if (source.enabled && !target.enabled)
      co_await projects::save_function_settings(manager, copy.to, true, target.revision, {});
  }
  for (const Json& listed : all) {
    const std::string name = listed.at("slug");
    if (copy.names && std::ranges::find(*copy.names, name) == copy.names->end()) continue;
    Json function = co_await projects::unpack_function(*manager, copy.from, name);
    // The hash of what was unpacked is compared, so what is deployed is what the caller saw. A
    // name that from_versions lacks gives null, equals no hash and is refused too.
    if (copy.from_versions.value(name, Json()) != function.at("sourceHash"))
      throw Error("Function source changed during branch operation");
    function["name"] = name;
    // A known version goes along as the one to replace; null or a missing name means that the
    // target had none. Functions deployed before a failure stay there, which give_to_parent relies
    // on.
    const Json before = copy.to_versions.value(name, Json());
    co_await projects::deploy_function(
        manager, copy.to, std::move(function),
        before.is_string() ? std::optional(before.get<std::string>()) : std::nullopt, {});
  }
}

}  // namespace kivo::mcp
