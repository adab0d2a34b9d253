// What the administration's handlers work with.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>

#include "api/admin/auth.h"
#include "api/admin/guard.h"
#include "api/admin/metrics.h"
#include "api/admin/moves.h"
#include "api/admin/transfers.h"
#include "api/operations/runner.h"
#include "api/studio/bundle.h"
#include "api/studio/queries.h"
#include "common/async/lock.h"
#include "common/http/client.h"
#include "common/http/router.h"
#include "core/projects/manager.h"

namespace kivo::mcp {
class Server;
}

namespace kivo::admin {

// Switches the start at login on or off when told to, and tells whether it is on. May take
// its time.
using LaunchAtLogin = std::function<bool(std::optional<bool> enable)>;

struct App {
  Origin origin;
  std::filesystem::path assets;  // of the pages
  std::shared_ptr<projects::Manager> manager;
  std::shared_ptr<operations::Operations> operations;
  operations::Runner& runner;
  studio::Queries& queries;
  Metrics& metrics;
  Auth& auth;
  mcp::Server& assistants;
  Transfers* transfers;
  Moves& moves;
  LaunchAtLogin launch_at_login;           // none outside of the desktop
  std::shared_ptr<studio::Bundle> bundle;  // of the Studio's pages, where there is one
  http::Client client = http::Client();    // to projects' services, by way of the gateway
};

// Records the change as an operation and answers at once with its identifier, under which it is followed.
using Change = std::function<Task<Json>(std::shared_ptr<projects::Manager>)>;
Task<http::Response> begin_change(App& app, const http::Request& request, std::string kind,
                                  std::optional<std::string> project, Json body, Change change);

Task<http::Response> begin_operation(App& app, const http::Request& request, std::string kind,
                                     std::optional<std::string> project, Json body,
                                     operations::Action action);

// Tells whether the session still lasts from which the request came. Long work asks again and again.
std::function<bool()> session_of(App& app, const http::Request& request);

// An operation's document, and whether the backup that it made can still be downloaded.
Json with_download_state(App& app, Json operation);

// The routes under /api/admin/v1/. The app must outlast them.
void add_session_routes(http::Router& router, App& app);
void add_settings_routes(http::Router& router, App& app);
void add_project_routes(http::Router& router, App& app);
void add_operation_routes(http::Router& router, App& app);
void add_assistant_routes(http::Router& router, App& app);
void add_backup_routes(http::Router& router, App& app);
void add_hosted_routes(http::Router& router, App& app);
void add_move_routes(http::Router& router, App& app);
void add_function_routes(http::Router& router, App& app);
void add_addon_routes(http::Router& router, App& app);  // what functions run on

// The routes of the Studio, which works in one project at a time.
void add_platform_routes(http::Router& router, App& app);  // projects and organizations
void add_query_routes(http::Router& router, App& app);    // SQL, lists of what the database holds, migrations
void add_content_routes(http::Router& router, App& app);  // saved SQL
void add_metadata_routes(http::Router& router, App& app);  // how the project is reached
void add_service_routes(http::Router& router, App& app);   // users and files
void add_gateway_routes(http::Router& router, App& app);   // whatever else the project's services do

// Answers every path that has no route: the pages, and refusals.
http::Handler pages(App& app);

}  // namespace kivo::admin
