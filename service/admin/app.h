// What the administration's handlers work with.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>

#include "common/http/router.h"
#include "core/projects/manager.h"
#include "service/admin/auth.h"
#include "service/admin/guard.h"
#include "service/admin/metrics.h"
#include "service/operations/runner.h"
#include "service/studio/queries.h"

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
  LaunchAtLogin launch_at_login;  // none outside of the desktop
};

// The routes under /api/admin/v1/. The app must outlast them.
void add_session_routes(http::Router& router, App& app);
void add_settings_routes(http::Router& router, App& app);
void add_project_routes(http::Router& router, App& app);
void add_operation_routes(http::Router& router, App& app);

// Answers every path that has no route: the pages, and refusals.
http::Handler pages(const App& app);

}  // namespace kivo::admin
