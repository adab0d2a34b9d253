/*
 * Serves projects and organizations to the Studio's pages in their own shapes and takes the
 * changes that those pages ask for. Reads are plain functions that run through blocking() and
 * whose Json is the answer itself. Changes read and check the body first, then hand a closure to
 * begin_change, which answers 202 with an operation's id; the closure's Json becomes that
 * operation's result. Closures therefore hold copies of ids and names and no reference to the
 * request. add_platform_routes ties the handlers to their paths and gives the same paths a handler
 * that refuses other methods.
 */
#include "api/admin/platform.h"
#include "api/admin/studio.h"
#include "common/async/blocking.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;
using projects::Manager;
using records::ProjectView;

// The second message is for a request whose x-kivo-project header names another project than its
// path does. Handlers that need the id after a co_await or in a closure copy it into a string of
// their own, as this returns a reference.
const std::string& named_project(const Request& request) {
  return project_of(request, "Invalid project identifier", "Project context does not match this request");
}

// Reads the organizations afresh on each call, because platform::project throws if the project's
// organization isn't among them. After a transfer the list has to fit the project's new place.
Json describe(Manager& manager, const ProjectView& project) {
  return platform::project(project, manager.installation()->registry.organizations());
}

// -------------------------------------------------------------------------------------------- Looking

Json all_organizations(App& app) {
  Json organizations = Json::array();
  for (const auto& each : app.manager->installation()->registry.organizations())
    organizations.push_back(platform::organization(each));
  return organizations;
}

// What isn't there on this machine.
Json disabled_features(App&, Request&) {
  return {{"disabled_features",
           {"storage:analytics", "storage:vectors", "logs:all", "reports:all", "database:replication",
            "database:network_restrictions", "database:restore_to_new_project",
            "authentication:third_party_auth", "authentication:rate_limits", "authentication:multi_factor",
            "authentication:attack_protection", "authentication:performance"}}};
}

// Answers the same person to everybody; only the organizations come from the registry. The
// features that are off are told by disabled_features at its own path, so the list here stays
// empty.
Json profile(App& app, Request&) {
  return {{"id", 1},
          {"primary_email", ""},
          {"username", "Local administrator"},
          {"first_name", "Local"},
          {"last_name", "administrator"},
          {"organizations", all_organizations(app)},
          {"disabled_features", Json::array()}};
}

Json list_organizations(App& app, Request&) { return all_organizations(app); }

Json show_organization(App& app, Request& request) {
  return platform::organization(
      app.manager->installation()->registry.organization(request.parameter("slug")));
}

// Without an organization it looks among all projects. The query string goes on undecoded, and a
// missing one as empty text. With `pages` the answer is an object with "projects" and
// "pagination", without it a bare array, so the flag has to fit what the calling page expects.
Json find_projects(App& app, const Request& request, std::optional<std::int64_t> organization, bool pages) {
  return platform::projects(app.manager->list(), app.manager->installation()->registry.organizations(),
                            {organization, std::string(request.query().value_or("")), pages});
}

// Only "version=2" gets pages; with another version or none the answer is the bare array.
Json list_projects(App& app, Request& request) {
  return find_projects(app, request, {}, query_parameters(request)["version"] == "2");
}

// The path has the slug, but projects carry their organization's number, so the slug is looked up
// first.
Json list_projects_of_organization(App& app, Request& request) {
  const auto organization = app.manager->installation()->registry.organization(request.parameter("slug"));
  return find_projects(app, request, organization.id, true);
}

Json show_project(App& app, Request& request) {
  return describe(*app.manager, app.manager->get(named_project(request)));
}

Json show_auth_settings(App& app, Request& request) {
  return platform::auth_settings(app.manager->get(named_project(request)));
}

// ------------------------------------------------------------------------------------------- Changing

std::string required(const Json& body, const char* member) {
  // A number or null is refused like a member that isn't there. An empty string passes, so
  // whatever takes the value has to judge that.
  const Json value = json::member(body, member);
  if (!value.is_string()) throw Error(std::string(member) + " is required");
  return value;
}

// 64 << 10 is 65,536 bytes: a body of 65,537 gets 413, even if it is nothing but spaces, since the
// size is checked before anything is parsed.
Task<Json> read_change(Request& request) {
  co_return co_await parse_body(co_await read_body(request, 64 << 10, 413, "Request exceeds 64 KB"));
}

// A change of the project in the path, whose answer is the project.
Task<Response> change_project(App& app, Request& request, const char* kind, Json body,
                              std::function<Task<ProjectView>(Manager&, std::string)> change) {
  // Checked before begin_change, so a request for the wrong project starts no operation. The copy
  // goes into the closure below.
  const std::string id = named_project(request);
  co_return co_await begin_change(
      app, request, kind, id, std::move(body),
      [id, change = std::move(change)](std::shared_ptr<Manager> manager) -> Task<Json> {
        // `change` gives back the project as it is afterwards, and that is what gets described,
        // not the state when the request came in.
        const ProjectView project = co_await change(*manager, id);
        co_return describe(*manager, project);
      });
}

// The organization, the name and the password are checked here, so a body without one of them
// fails in this request and not in an operation. No project is passed to begin_change, as its id
// doesn't exist yet. With auto_start the result is a project that already runs.
Task<Response> create_project(App& app, Request& request) {
  const Json body = co_await read_change(request);
  const auto organization =
      app.manager->installation()->registry.organization(required(body, "organization_slug"));
  const records::CreateProject asked = {.organization_id = organization.id,
                                        .name = required(body, "name"),
                                        .database_password = required(body, "db_pass"),
                                        .auto_start = true};
  co_return co_await begin_change(app, request, "create", {}, body,
                                  [asked](std::shared_ptr<Manager> manager) -> Task<Json> {
                                    co_return describe(*manager, co_await manager->create(asked));
                                  });
}

// Sets the name alone and leaves the other members of UpdateProject at their defaults.
// change_password uses the same "update" with another member.
Task<Response> rename_project(App& app, Request& request) {
  const Json body = co_await read_change(request);
  const records::UpdateProject update = {.name = required(body, "name")};
  co_return co_await change_project(app, request, "update", body, [update](Manager& manager, std::string id) {
    return manager.update(id, update);
  });
}

Task<Response> change_password(App& app, Request& request) {
  const Json body = co_await read_change(request);
  const records::UpdateProject update = {.database_password = required(body, "password")};
  co_return co_await change_project(app, request, "update", body, [update](Manager& manager, std::string id) {
    return manager.update(id, update);
  });
}

// Nothing in the body steers the start; it is only passed along with the operation. Still, a body
// that is too large or isn't JSON fails before there is an operation.
Task<Response> start_project(App& app, Request& request) {
  co_return co_await change_project(app, request, "start", co_await read_change(request),
                                    [](Manager& manager, std::string id) { return manager.start(id); });
}

Task<Response> stop_project(App& app, Request& request) {
  co_return co_await change_project(app, request, "stop", co_await read_change(request),
                                    [](Manager& manager, std::string id) { return manager.stop(id); });
}

// One operation does both steps, so the client follows a single id. If stop throws, start isn't
// reached; if start throws, nothing here undoes the stop.
Task<Response> restart_project(App& app, Request& request) {
  // The lambda has to name its return type, since that of a coroutine can't be deduced.
  co_return co_await change_project(app, request, "restart", co_await read_change(request),
                                    [](Manager& manager, std::string id) -> Task<ProjectView> {
                                      co_await manager.stop(id);
                                      co_return co_await manager.start(id);
                                    });
}

// The slug is looked up before the operation begins, so an unknown organization fails in this
// request. Only the slug is kept, and transfer_project gets it when the operation runs.
Task<Response> transfer_project(App& app, Request& request) {
  const Json body = co_await read_change(request);
  const std::string slug = required(body, "target_organization_slug");
  app.manager->installation()->registry.organization(slug);  // there has to be one
  co_return co_await change_project(app, request, "transfer", body, [slug](Manager& manager, std::string id) {
    return manager.transfer_project(id, slug);
  });
}

// There is no project left to describe, so this goes to begin_change directly and ends with an
// empty object.
Task<Response> delete_project(App& app, Request& request) {
  const std::string id = named_project(request);
  co_return co_await begin_change(app, request, "delete", id, co_await read_change(request),
                                  [id](std::shared_ptr<Manager> manager) -> Task<Json> {
                                    co_await manager->remove(id);
                                    co_return Json::object();
                                  });
}

Task<Response> change_auth_settings(App& app, Request& request) {
  const std::string id = named_project(request);
  const Json body = co_await read_change(request);
  // Worked out before the operation begins, so a setting that can't be changed is named in this
  // request's own answer. The update also carries the revision of the project read here: from a
  // project at revision 4 comes expected_revision 4.
  const auto update = platform::auth_update(body, app.manager->get(id));
  co_return co_await begin_change(app, request, "update", id, body,
                                  [id, update](std::shared_ptr<Manager> manager) -> Task<Json> {
                                    // The page wants its flat list of settings back and not the
                                    // project, which is why change_project doesn't fit here.
                                    co_return platform::auth_settings(co_await manager->update(id, update));
                                  });
}

Task<Response> create_organization(App& app, Request& request) {
  const Json body = co_await read_change(request);
  const std::string name = required(body, "name");
  co_return co_await begin_change(
      app, request, "organization-create", {}, body, [name](std::shared_ptr<Manager> manager) -> Task<Json> {
        co_return platform::organization(co_await manager->create_organization(name));
      });
}

Task<Response> rename_organization(App& app, Request& request) {
  const std::string slug = request.parameter("slug");
  const Json body = co_await read_change(request);
  const std::string name = required(body, "name");
  // The operation belongs to no project, and the slug stands only in the path. It is put into the
  // operation's body, which otherwise wouldn't say which organization is meant.
  co_return co_await begin_change(
      app, request, "organization-update", {}, {{"slug", slug}, {"name", name}},
      [slug, name](std::shared_ptr<Manager> manager) -> Task<Json> {
        co_return platform::organization(co_await manager->rename_organization(slug, name));
      });
}

Task<Response> delete_organization(App& app, Request& request) {
  const std::string slug = request.parameter("slug");
  // Read only for its checks of size and JSON; the operation gets the slug as its body instead.
  co_await read_change(request);
  co_return co_await begin_change(app, request, "organization-delete", {}, {{"slug", slug}},
                                  [slug](std::shared_ptr<Manager> manager) -> Task<Json> {
                                    co_await manager->delete_organization(slug);
                                    co_return Json::object();
                                  });
}

// The co_return is never reached, but it makes this a coroutine, so the exception comes out when
// the task is awaited and not from the call itself.
Task<Response> refuse_other(Request& request) {
  throw no_platform_endpoint(request);
  co_return Response();
}

}  // namespace

void add_platform_routes(http::Router& router, App& app) {
  using namespace std::placeholders;
  const std::string base = "/api/platform/", projects = base + "projects", project = projects + "/{ref}",
                    organizations = base + "organizations", organization = organizations + "/{slug}",
                    auth = base + "auth/{ref}/config";
  // Takes plain function pointers to handlers that call the manager without co_await, hence
  // blocking(). The stored handler copies the pointer and refers to the app, which has to outlive
  // the router.
  auto look = [&](const std::string& pattern, Json (*describe)(App&, Request&)) {
    router.on("GET", pattern, api([&app, describe](Request& request) -> Task<Response> {
                co_return answer(co_await blocking([&] { return describe(app, request); }));
              }));
  };
  // std::bind copies its arguments, so std::ref is what makes the handlers work on the one App.
  auto change = [&](const char* method, const std::string& pattern, auto handler) {
    router.on(method, pattern, api(std::bind(handler, std::ref(app), _1)));
  };
  look("/api/enabled-features-overrides", disabled_features);
  look(base + "profile", profile);
  look(organizations, list_organizations);
  look(organization, show_organization);
  look(organization + "/projects", list_projects_of_organization);
  look(projects, list_projects);
  look(project, show_project);
  look(auth, show_auth_settings);

  change("POST", projects, create_project);
  change("PATCH", project, rename_project);
  change("DELETE", project, delete_project);
  change("PATCH", project + "/db-password", change_password);
  change("POST", project + "/transfer", transfer_project);
  change("POST", project + "/restore", start_project);
  change("POST", project + "/restart", restart_project);
  change("POST", project + "/pause", stop_project);
  change("PATCH", auth, change_auth_settings);
  change("POST", organizations, create_organization);
  change("PATCH", organization, rename_organization);
  change("DELETE", organization, delete_organization);

  // Repeats the paths registered above, so a new path belongs in this list too. The patterns with
  // {page} and {action} catch last segments that have no handler, such as "/invoices".
  for (const std::string& pattern :
       {std::string("/api/enabled-features-overrides"), base + "profile", organizations, organization,
        organization + "/projects", organization + "/{page}", projects, project, auth,
        project + "/db-password", project + "/transfer", project + "/restore", project + "/restart",
        project + "/pause", project + "/{action}"})
    router.on("*", pattern, api(refuse_other));
}

}  // namespace kivo::admin
