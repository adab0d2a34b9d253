// Projects and organizations, in the form that the hosted platform gives them.
#include "api/mcp/tools/account_tools.h"

#include "api/mcp/tools/tool.h"
#include "common/async/blocking.h"
#include "common/clock.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/numbers.h"
#include "common/record.h"
#include "core/records/platform.h"
#include "core/secrets/secrets.h"

namespace kivo::mcp {
namespace {

using records::Organization, records::ProjectView;

// ------------------------------------------------------------------------------------ Values

Json project_value(projects::Manager& manager, const ProjectView& project) {
  // The id and ref are the same text, and organization_id goes out as decimal text, as
  // organization() expects it back. The registry supplies the slug, since a ProjectView holds just
  // the organization's number. created_at counts seconds and time_text takes microseconds, hence
  // the factor.
  return {{"id", project.id},
          {"ref", project.id},
          {"organization_id", std::to_string(project.organization_id)},
          {"organization_slug", manager.installation()->registry.organization(project.organization_id).slug},
          {"name", project.name},
          {"status", records::platform_status(project.state)},
          {"created_at", time_text(project.created_at * 1'000'000)},
          {"region", "local"}};
}

// Has the same keys as project_value, whose result list_projects, get_project and create_project
// answer with. A key added to one has to be added to the other.
const Json project_schema = schema::object({{"id", schema::text()},
                                            {"ref", schema::text()},
                                            {"organization_id", schema::text()},
                                            {"organization_slug", schema::text()},
                                            {"name", schema::text()},
                                            {"status", schema::text()},
                                            {"created_at", schema::text()},
                                            {"region", schema::text()}});

// Nobody pays for what runs on his own machine, but assistants ask before they create something.
Json cost(const std::string& type) {
  // Anything but "project" counts as hourly. cost("project") gives type "project", amount 0 and
  // recurrence "monthly". cost_id hashes the text of this object, so a changed key or value here
  // changes the identifiers that confirm_cost gives.
  return {{"type", type}, {"amount", 0}, {"recurrence", type == "project" ? "monthly" : "hourly"}};
}

// Output of get_cost and input of confirm_cost at once, so that an assistant can hand the answer
// of the first to the second as it is.
const Json cost_schema = schema::object({{"type", schema::choice({"project", "branch"})},
                                         {"recurrence", schema::choice({"hourly", "monthly"})},
                                         {"amount", schema::number()}});

// ------------------------------------------------------------------------------ Organizations

// One outside of the grant is as good as none.
Organization organization(Call& call, const std::string& id) {
  // Compares texts and parses nothing: organization 7 is found by "7" but not by "07", and text
  // that is no number simply matches none. The registry is read anew on each call.
  for (const Organization& known : call.services.manager->installation()->registry.organizations())
    if (std::to_string(known.id) == id && call.caller.credential.grant.allows_organization(known.id))
      return known;
  throw Error("Organization not found");
}

// Leaves out what the grant doesn't allow, without an error: a caller with no organization gets an
// empty list.
Task<Json> list_organizations(Call& call) {
  Json list = Json::array();
  for (const Organization& known : call.services.manager->installation()->registry.organizations())
    if (call.caller.credential.grant.allows_organization(known.id))
      list.push_back({{"id", std::to_string(known.id)}, {"slug", known.slug}, {"name", known.name}});
  co_return Json{{"organizations", std::move(list)}};
}

Task<Json> get_organization(Call& call) {
  // Throws where the id is unknown or not granted, so the fields below always come from an
  // organization that the caller may see.
  const Organization found = organization(call, call.text("id"));
  co_return Json{{"id", std::to_string(found.id)},
                 {"name", found.name},
                 {"plan", "local"},
                 {"allowed_release_channels", Json::array()},
                 {"opt_in_tags", Json::array()}};
}

Task<Json> get_cost(Call& call) {
  // Called for its exception alone, as the cost doesn't depend on the organization. A wrong or
  // foreign id fails here and gets no price.
  organization(call, call.text("organization_id"));
  co_return cost(call.text("type"));
}

Task<Json> confirm_cost(Call& call) {
  // Builds the right answer from the given type, then compares all the arguments with it. Type
  // "branch" with recurrence "monthly" is refused, for example, since a branch is hourly.
  const Json expected = cost(call.text("type"));
  if (!json::identical(call.arguments, expected))
    throw Error("Local hosting cost is zero; confirm exactly what get_cost gives: " +
                json::to_text(expected));
  // Nothing is stored for a confirmation. The identifier follows from the type, so create_project
  // can compute it again and compare.
  co_return Json{{"confirmation_id", cost_id(expected["type"])}};
}

// ----------------------------------------------------------------------------------- Projects

Task<Json> list_projects(Call& call) {
  // The list is fetched in blocking() and filtered afterwards by the organization of each project,
  // as the manager's list isn't made for one caller.
  projects::Manager& manager = *call.services.manager;
  Json list = Json::array();
  for (const ProjectView& project : co_await blocking([&] { return manager.list(); }))
    if (call.caller.credential.grant.allows_organization(project.organization_id))
      list.push_back(project_value(manager, project));
  co_return Json{{"projects", std::move(list)}};
}

Task<Json> get_project(Call& call) {
  // Takes the project from call.project, not from an argument of its own; its entry in
  // account_tools() names "id" for that.
  co_return project_value(*call.services.manager, call.services.manager->get(call.project));
}

Task<Json> create_project(Call& call) {
  // From here on the local name hides the function organization(). The text is parsed because the
  // grant and the manager want a number; text that gives none is refused before the grant is
  // asked.
  const auto organization = read_number<std::int64_t>(call.text("organization_id"));
  if (!organization) throw Error("Invalid organization ID");
  if (!call.caller.credential.grant.allows_organization(*organization))
    throw Error("Organization is outside the agent grant");
  // An identifier for a branch doesn't pass, as its cost has another text and so another hash.
  // This and the checks above come before the creation, so that a refused call leaves no project
  // behind.
  require_cost_id(call.text("confirm_cost_id"), "project");
  // The password is made here at random and isn't part of the answer, as project_value doesn't
  // give it.
  const ProjectView project =
      co_await call.services.manager->create({.organization_id = *organization,
                                              .public_api_url = {},
                                              .auth = {},
                                              .name = call.text("name"),
                                              .database_password = secrets::random_secret(),
                                              .auto_start = true});
  co_return project_value(*call.services.manager, project);
}

Task<Json> pause_project(Call& call) {
  // An error of the manager leaves by exception, so success is said only after stop has ended
  // without one. The same holds for start in restore_project.
  co_await call.services.manager->stop(call.project);
  co_return success;
}

Task<Json> restore_project(Call& call) {
  co_await call.services.manager->start(call.project);
  co_return success;
}

}  // namespace

// SHA-256 of the cost as JSON text, in hex. It depends on the type alone: the same type has the
// same identifier in every call, with no state to keep.
std::string cost_id(const std::string& type) {
  return crypto::to_hex(crypto::sha256(json::to_text(cost(type))));
}

// Computes the identifier anew and uses nothing up, so one confirmation serves for several
// creations. The error quotes the whole cost, which is just what confirm_cost wants as its
// arguments.
void require_cost_id(const std::string& given, const std::string& type) {
  if (given != cost_id(type))
    throw Error("Cost confirmation does not match; confirm_cost gives it for " + json::to_text(cost(type)));
}

// Ties each handler to its name, scope and schemas. The names in an input schema are those that
// the handler reads by call.text, so both have to change together.
std::vector<Tool> account_tools() {
  const Json type = schema::choice({"project", "branch"});
  // For the entries of list_organizations. get_organization has a schema of its own, because it
  // gives no slug but a plan, channels and tags.
  const Json organization_schema =
      schema::object({{"id", schema::text()}, {"slug", schema::text()}, {"name", schema::text()}});
  // confirm_cost counts as reading, since it changes nothing. Creating a project and starting or
  // stopping one have scopes of their own. create_project asks for a region, which its handler
  // doesn't read: the schema has just the one choice "local", and that is what project_value
  // reports.
  return {
      {.name = "list_organizations",
       .title = "List organizations",
       .group = "account",
       .scope = Scope::project_read,
       .hints = reads,
       .description = "List local organization groups.",
       .project = "",
       .output = schema::object({{"organizations", schema::list(organization_schema)}}),
       .run = list_organizations},
      {.name = "get_organization",
       .title = "Get organization",
       .group = "account",
       .scope = Scope::project_read,
       .hints = reads,
       .description = "Inspect a local organization group.",
       .project = "",
       .input = schema::object({{"id", schema::text("The organization's identifier.")}}),
       .output = schema::object({{"id", schema::text()},
                                 {"name", schema::text()},
                                 {"plan", schema::text()},
                                 {"allowed_release_channels", schema::list(schema::text())},
                                 {"opt_in_tags", schema::list(schema::text())}}),
       .run = get_organization},
      {.name = "list_projects",
       .title = "List projects",
       .group = "account",
       .scope = Scope::project_read,
       .hints = reads,
       .description = "List projects on this installation.",
       .project = "",
       .output = schema::object({{"projects", schema::list(project_schema)}}),
       .run = list_projects},
      {.name = "get_project",
       .title = "Get project",
       .group = "account",
       .scope = Scope::project_read,
       .hints = reads,
       .description = "Inspect the state of a local project.",
       .project = "id",
       .output = project_schema,
       .run = get_project},
      {.name = "get_cost",
       .title = "Get cost",
       .group = "account",
       .scope = Scope::project_read,
       .hints = reads,
       .description = "Get zero Voveraze hosting charges for a local project or branch. Local machine "
                      "resources are still used.",
       .project = "",
       .input = schema::object(
           {{"type", type},
            {"organization_id", schema::text("The id of an organization, by list_organizations.")}}),
       .output = cost_schema,
       .run = get_cost},
      {.name = "confirm_cost",
       .title = "Confirm cost",
       .group = "account",
       .scope = Scope::project_read,
       .hints = reads,
       .description = "Confirm the local zero hosting cost and obtain its confirmation identifier.",
       .project = "",
       .input = cost_schema,
       .output = schema::object({{"confirmation_id", schema::text()}}),
       .run = confirm_cost},
      {.name = "create_project",
       .title = "Create project",
       .group = "account",
       .scope = Scope::project_create,
       .description = "Create a local Voveraze project. Use region local. Get and confirm the zero Voveraze "
                      "hosting cost before creation. The machine supplies compute and storage.",
       .project = "",
       .input = schema::object(
           {{"name", schema::text("What people call the project.")},
            {"region",
             schema::described(schema::choice({"local"}), "This installation runs projects locally.")},
            {"organization_id", schema::text("The id of an organization, by list_organizations.")},
            {"confirm_cost_id", schema::text("What confirm_cost gave.")}}),
       .output = project_schema,
       .run = create_project},
      {.name = "pause_project",
       .title = "Pause project",
       .group = "account",
       .scope = Scope::project_lifecycle,
       .description = "Stop a local project while preserving its data.",
       .output = success_schema,
       .run = pause_project},
      {.name = "restore_project",
       .title = "Restore project",
       .group = "account",
       .scope = Scope::project_lifecycle,
       .description = "Resume a stopped local project.",
       .output = success_schema,
       .run = restore_project},
  };
}

}  // namespace kivo::mcp
