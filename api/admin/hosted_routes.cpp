// Accounts and projects on the hosted platform.
#include <algorithm>
#include <boost/asio/experimental/awaitable_operators.hpp>

#include "api/admin/answers.h"
#include "api/admin/app.h"
#include "common/async/blocking.h"
#include "common/async/permits.h"
#include "common/failures.h"
#include "core/hosted/accounts.h"
#include "core/hosted/connections.h"
#include "core/hosted/creation.h"
#include "core/hosted/management.h"
#include "core/hosted/rules.h"

namespace kivo::admin {
namespace {

using hosted::Access, hosted::ManagementClient;
using http::Request, http::Response;
using operations::Reporter;

struct Discover {
  std::string access_token;
  std::optional<std::string> oauth_account_id;

  static constexpr record::Rules rules = {.defaulted = {"access_token", "oauth_account_id"}};
};
BOOST_DESCRIBE_STRUCT(Discover, (), (access_token, oauth_account_id))

struct Regions {
  std::string access_token;
  std::optional<std::string> oauth_account_id;
  std::string organization_slug;

  static constexpr record::Rules rules = {.defaulted = {"access_token"}};
};
BOOST_DESCRIBE_STRUCT(Regions, (), (access_token, oauth_account_id, organization_slug))

// Whether there is anything to offer. Where the addresses can't be used, whatever needs them says why.
Task<Response> tell_platform(App& app, Request&) {
  co_return answer({{"known", co_await blocking([&] {
                       return std::filesystem::exists(hosted::platform_file(*app.manager->installation()));
                     })}});
}

// ------------------------------------------------------------------------------------------ Accounts

Task<Response> list_accounts(App& app, Request&) {
  co_return answer_text(record::to_text(co_await hosted::list_accounts(app.manager->installation())));
}

Task<Response> start_sign_in(App& app, Request&) {
  co_return answer_text(record::to_text(co_await hosted::start_sign_in(app.manager->installation())));
}

Task<Response> poll_sign_in(App& app, Request& request) {
  const std::string& id = request.parameter("id");
  if (!co_await hosted::poll_sign_in(app.manager->installation(), id))
    co_return answer({{"status", "pending"}});
  co_return answer({{"id", id}, {"status", "connected"}});
}

Task<Response> disconnect_account(App& app, Request& request) {
  const auto held = app.moves.hold(named_error("wait_for_moves", " before disconnecting an account"));
  co_await hosted::disconnect_account(app.manager->installation(), request.parameter("id"));
  co_return answer({{"disconnected", true}});
}

// --------------------------------------------------------------------------------------- Connections

Task<Response> list_connections(App& app, Request&) {
  co_return answer_text(record::to_text(co_await hosted::list_connections(app.manager->installation())));
}

// Nobody takes away the access that a move works with.
Task<> check_unused(App& app, std::string project_ref) {
  const auto current = app.moves.current();
  if (!current) co_return;
  const auto run = co_await blocking([&] { return moves::read_run(*app.manager->installation(), *current); });
  if (run.plan.target.project_ref == project_ref)
    throw named_error("wait_for_move", " before updating credentials");
}

Task<Response> connect(App& app, Request& request) {
  auto asked = co_await read_record<hosted::Connect>(request);
  co_await check_unused(app, asked.project_ref);
  co_return answer_text(
      record::to_text(co_await hosted::connect(app.manager->installation(), std::move(asked))));
}

Task<Response> connect_created(App& app, Request& request) {
  auto asked = co_await read_record<hosted::ConnectCreated>(request);
  co_await check_unused(app, asked.project_ref);
  co_return answer_text(
      record::to_text(co_await hosted::connect_created(app.manager->installation(), std::move(asked))));
}

Task<Response> remove_connection(App& app, Request& request) {
  const auto held = app.moves.hold(named_error("wait_for_move", " before disconnecting"));
  co_await hosted::remove_connection(app.manager->installation(), request.parameter("id"));
  co_return answer({{"disconnected", true}});
}

// ------------------------------------------------------------------------------------------ Projects

Task<ManagementClient> client_for(App& app, Access access) {
  const hosted::Platform platform =
      co_await blocking([&] { return hosted::read_platform(*app.manager->installation()); });
  const std::string token = co_await hosted::access_token(app.manager->installation(), std::move(access));
  co_return ManagementClient(platform, token);
}

// Some members of each entry under names of our own, each the first that is there; null where none is.
Json picked(const Json& list, const std::vector<std::pair<const char*, std::vector<const char*>>>& members) {
  constexpr std::size_t most_entries = 10'000;
  if (list.size() > most_entries) throw Error("Hosted response exceeds limit");
  Json all = Json::array();
  for (const Json& entry : list) {
    Json& object = all.emplace_back(Json::object());
    for (const auto& [name, sources] : members) {
      const auto source = std::ranges::find_if(
          sources, [&](const char* source) { return entry.is_object() && entry.contains(source); });
      object[name] = source == sources.end() ? Json() : entry.at(*source);
    }
  }
  return all;
}

// Organizations and projects, asked for at once. Where one of the two fails, the other is cancelled, which is
// no reason to tell.
Task<std::tuple<Json, Json>> list_reach(const ManagementClient& client) {
  using namespace boost::asio::experimental::awaitable_operators;
  std::exception_ptr reason;
  const auto get = [&](const char* path) -> Task<Json> {
    try {
      co_return co_await client.get(path);
    } catch (...) {
      if (!reason) reason = std::current_exception();
      throw;
    }
  };
  try {
    co_return co_await (get("/organizations") && get("/projects"));
  } catch (const std::exception&) {
    std::rethrow_exception(reason);
  }
}

Task<Response> discover(App& app, Request& request) {
  const auto asked = co_await read_record<Discover>(request);
  const ManagementClient client =
      co_await client_for(app, Access{asked.access_token, asked.oauth_account_id});
  auto found = co_await list_reach(client);
  static Permits places(1);  // long lists take their room and time
  const auto place = co_await places.take();
  co_return co_await blocking([&] {
    const auto [organizations, projects] = std::move(found);
    if (!organizations.is_array()) throw Error("Hosted organization list unavailable");
    if (!projects.is_array()) throw Error("Hosted project list unavailable");
    return answer({{"organizations", picked(organizations, {{"slug", {"slug"}}, {"name", {"name"}}})},
                   {"projects", picked(projects, {{"projectRef", {"ref", "id"}},
                                                  {"name", {"name"}},
                                                  {"organizationSlug", {"organization_slug"}},
                                                  {"region", {"region"}},
                                                  {"status", {"status"}}})}});
  });
}

Task<Response> list_regions(App& app, Request& request) {
  const auto asked = co_await read_record<Regions>(request);
  const ManagementClient client =
      co_await client_for(app, Access{asked.access_token, asked.oauth_account_id});
  hosted::validate_organization_slug(asked.organization_slug);
  Json regions =
      co_await client.get("/projects/available-regions?organization_slug=" + asked.organization_slug);
  co_return co_await blocking([&] {
    return answer({{"regions", json::member(json::member(std::exchange(regions, {}), "all"), "specific")}});
  });
}

Task<Json> run_creation(hosted::Platform platform, std::string token, hosted::CreateProject asked,
                        Reporter report) {
  report("creating_hosted_project");
  co_return co_await hosted::create_project(std::move(platform), std::move(token), std::move(asked));
}

Task<Response> create_project(App& app, Request& request) {
  const Json body = co_await read_json(request);
  const hosted::Platform platform =
      co_await blocking([&] { return hosted::read_platform(*app.manager->installation()); });
  const std::string token = co_await hosted::access_token(
      app.manager->installation(),
      Access{hosted::text_of(body, "accessToken").value_or(""), hosted::text_of(body, "oauthAccountId")});
  const auto asked = within("Invalid project creation request", [&] {
    return record::from_json<hosted::CreateProject>(json::member(body, "project"));
  });
  hosted::validate(asked);
  co_return co_await begin_operation(
      app, request, "hosted.create_project", {}, body,
      [platform, token, asked](Reporter report) { return run_creation(platform, token, asked, report); });
}

}  // namespace

void add_hosted_routes(http::Router& router, App& app) {
  using namespace std::placeholders;
  auto on = [&](const char* method, const char* path, auto handler) {
    router.on(method, std::string("/api/admin/v1/hosted/") + path,
              api(std::bind(handler, std::ref(app), _1)));
  };
  on("GET", "platform", tell_platform);
  on("GET", "accounts", list_accounts);
  on("POST", "oauth/start", start_sign_in);
  on("POST", "accounts/{id}/poll", poll_sign_in);
  on("DELETE", "accounts/{id}", disconnect_account);
  on("GET", "connections", list_connections);
  on("POST", "connections", connect);
  on("POST", "connect-created", connect_created);
  on("DELETE", "connections/{id}", remove_connection);
  on("POST", "discover", discover);
  on("POST", "regions", list_regions);
  on("POST", "projects", create_project);
}

}  // namespace kivo::admin
