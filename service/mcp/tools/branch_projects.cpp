#include "service/mcp/tools/branch_projects.h"

#include <map>
#include <set>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/error.h"
#include "common/sql.h"
#include "common/text_file.h"
#include "core/functions/source.h"
#include "core/projects/functions.h"
#include "service/mcp/tools/untrusted.h"
#include "service/studio/migrations.h"

// One row for each thing that a schema holds.
KIVO_TEXT_FILE(objects_sql, "service/mcp/tools/objects.sql");

namespace kivo::mcp {
namespace {

using namespace std::chrono_literals;

const std::string history_sql =
    "select coalesce(jsonb_agg(jsonb_build_object('version',version,'name',name,'statements',statements)"
    " order by version),'[]') from voveraze_migrations.schema_migrations";

const std::string fingerprint_sql =
    std::string(objects_sql) +
    " select md5(coalesce(jsonb_agg(objects order by objects::text)::text,'')) from objects";

constexpr char moved[] = "Parent changed or has unrecorded schema changes; operation aborted";

// Nobody's functions count as the system's, and names are told alike everywhere.
const std::string system_only = "set local search_path = pg_catalog;\n";

// Its text is a literal of its own, so that nothing in a migration can end it.
std::string guard(const BranchProjects::Expected& expected) {
  const std::string check = "begin if (" + history_sql + ") <> " +
                            sql::literal(json::to_text(expected.history)) + "::jsonb or (" + fingerprint_sql +
                            ") <> " + sql::literal(expected.fingerprint) + " then raise exception '" + moved +
                            "'; end if; end";
  return system_only + "do " + sql::literal(check) + ";\nset local search_path to default;\n";
}

// The columns of a row, as the database's protocol has them.
std::string first_value(std::string_view row) {
  const auto number = [&](size_t at, size_t size) {
    std::uint32_t value = 0;
    for (const unsigned char byte : row.substr(at, size)) value = value << 8 | byte;
    return value;
  };
  const std::uint32_t size = row.size() < 6 || !number(0, 2) ? 0 : number(2, 4);
  return size == UINT32_MAX ? "" : std::string(row.substr(std::min<size_t>(6, row.size()), size));
}

constexpr size_t largest_answer = 64 << 20, most_told = 50;

const std::set<std::string> parts_of_tables = {"column", "constraint", "policy", "index", "trigger"};

// Long enough to build an index on a large table, but no migration may hold up all branches for good.
constexpr auto longest_run = 10min;

// The last value of the text's answer.
Task<std::string> run(projects::DatabaseSession& session, const std::string& text) {
  co_await session.begin(text);
  std::string value;
  std::optional<projects::DatabaseError> refusal;
  while (true) {
    const auto message = session.arrived();
    if (!message) {
      co_await session.read(largest_answer);
      continue;
    }
    if (message->type == 'D') value = first_value(message->content);
    if (message->type == 'G') throw Error("A migration can't copy data from a program; insert it instead");
    if (message->type == 'E') refusal = projects::DatabaseSession::error(*message);
    if (message->type == 'Z' || (refusal && refusal->ends_session())) break;
  }
  if (refusal) throw *refusal;
  co_return value;
}

}  // namespace

Task<std::string> BranchProjects::ask(std::string id, std::string text) const {
  projects::Manager& manager = *services_.manager;
  const projects::Project project = manager.installation()->registry.get(id);
  if (project.state != projects::State::running)
    throw Error(
        "The project and its branch have to run; start them by restore_project, or ask the user to start "
        "them in the app",
        "not_running");
  const auto secrets =
      co_await blocking([&] { return manager.installation()->secrets->get(project.credential_ref); });
  const projects::DatabaseAccount owner = {
      .port = project.sql_port,
      .password = secrets.password,
      .settings = "-c standard_conforming_strings=on -c lock_timeout=30s"};
  const auto session = co_await projects::DatabaseSession::open(owner);
  try {
    co_return co_await at_most(longest_run, run(*session, text));
  } catch (const projects::DatabaseError& error) {
    if (error.code() != "55P03") throw;
    throw Error("The migrations waited 30 seconds for a lock that another session of the database holds");
  } catch (const Error& error) {
    if (error.code() != "timed_out") throw;
  }
  co_await projects::DatabaseSession::end_process(owner, session->process_id());
  throw Error("The migrations took longer than ten minutes");
}

Task<Json> BranchProjects::history(std::string project) const {
  try {
    co_return json::parse(co_await ask(project, "begin read only; " + system_only + history_sql));
  } catch (const projects::DatabaseError& error) {
    if (error.code() != "42P01" && error.code() != "3F000") throw;  // there never was a migration
  }
  co_return Json::array();
}

Task<std::string> BranchProjects::fingerprint(std::string project) const {
  co_return co_await ask(std::move(project), "begin read only; " + system_only + fingerprint_sql);
}

Task<std::string> BranchProjects::differences(std::string one, std::string other) const {
  const std::string text =
      "begin read only; " + system_only + objects_sql + " select jsonb_agg(objects) from objects";
  const std::string first = co_await ask(std::move(one), text), second = co_await ask(std::move(other), text);
  co_return co_await blocking([&] {
    std::map<Json, std::string> names;  // of what only one has
    for (const std::string& objects : {first, second})
      for (const Json& object : json::parse(objects)) {
        std::string name = object.at(0).get<std::string>() + " " + object.at(1).get<std::string>();
        if (object.size() > 2) name += "." + object[2].get<std::string>();
        if (parts_of_tables.contains(object[0])) name += "." + object[3].get<std::string>();
        if (!names.emplace(object, name).second) names.erase(object);
      }
    // list_tables shows columns and constraints of tables that only one has. Those that differ are here
    // twice.
    std::map<std::string, int> tables;
    for (const auto& [object, name] : names)
      if (object[0] == "relation") ++tables[name];
    std::set<std::string> told;
    for (const auto& [object, name] : names) {
      const bool is_shown =
          (object[0] == "column" || object[0] == "constraint") &&
          tables["relation " + object[1].get<std::string>() + "." + object[2].get<std::string>()] == 1;
      if (!is_shown) told.insert(name);
    }
    std::string list;
    size_t count = 0;
    for (const std::string& name : told)
      if (++count <= most_told) list += (list.empty() ? "" : ", ") + name;
    if (count > most_told) list += " and " + std::to_string(count - most_told) + " more";
    return list;
  });
}

Task<> BranchProjects::apply(std::string project, Json migrations, std::optional<Expected> expected) const {
  const std::string script = co_await blocking([&] { return replay(migrations); });
  try {
    co_await ask(std::move(project), std::string(studio::migration_start) +
                                         (expected ? guard(*expected) : "") + script + "commit;");
  } catch (const projects::DatabaseError& error) {
    if (error.message() == moved) throw;
    throw Error(error.code() + ": " + untrusted_reason(error.message()), error.code());
  }
}

Task<std::string> BranchProjects::create(std::string parent, std::string name, Json history) const {
  projects::Manager& manager = *services_.manager;
  const std::int64_t organization = manager.get(parent).organization_id;
  std::string project;
  {
    const auto turn = co_await manager.turn();
    project = co_await manager.create_temporary(turn, {.organization_id = organization,
                                                       .public_api_url = {},
                                                       .auth = {},
                                                       .name = std::move(name),
                                                       .database_password = secrets::random_secret()});
  }
  const auto failure = co_await outcome(apply(project, std::move(history)));
  if (!failure) co_return project;
  co_await outcome(remove(project));
  throw Error("Branch migration replay failed: " + failure->message());
}

Task<> BranchProjects::remove(std::string project) const {
  co_await services_.manager->remove(std::move(project));
}

Task<Json> BranchProjects::functions(std::string project) const {
  co_return co_await blocking([&] {
    const functions::Tree tree = services_.manager->functions(project);
    Json versions = Json::object();
    for (const Json& function : tree.list()) {
      if (!function.is_object() || !function.value("slug", Json()).is_string())
        throw Error("Invalid function slug");
      const std::string name = function["slug"];
      versions[name] = functions::source_hash(tree.get(name));
    }
    return versions;
  });
}

Task<> BranchProjects::restart(std::string project, bool with_functions) const {
  using Purpose = projects::Manager::Purpose;
  const auto turn = co_await services_.manager->turn();
  co_await services_.manager->stop(turn, project);
  co_await services_.manager->start(turn, project,
                                    with_functions ? Purpose::service : Purpose::without_functions);
}

Task<> BranchProjects::copy_functions(Copy copy) const {
  if (copy.names && copy.names->empty()) co_return;
  const std::shared_ptr<projects::Manager> manager = services_.manager;
  const Json all = co_await blocking([&] { return manager->functions(copy.from).list(); });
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
    Json function = co_await blocking([&] { return manager->functions(copy.from).get(name); });
    if (copy.from_versions.value(name, Json()) != functions::source_hash(function))
      throw Error("Function source changed during branch operation");
    function["name"] = name;
    const Json before = copy.to_versions.value(name, Json());
    co_await projects::deploy_function(
        manager, copy.to, std::move(function),
        before.is_string() ? std::optional(before.get<std::string>()) : std::nullopt, {});
  }
}

}  // namespace kivo::mcp
