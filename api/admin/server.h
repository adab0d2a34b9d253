// The administration: its pages and its API, on an address of this machine alone.
#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "api/admin/app.h"
#include "api/mcp/server.h"
#include "common/deadline.h"

namespace kivo::admin {

struct AdminOptions {
  std::filesystem::path assets;  // the built pages
  std::optional<std::string> password_hash;
  LaunchAtLogin launch_at_login;
  std::uint16_t port = 54330;
  std::shared_ptr<projects::Manager> manager;
  std::optional<std::filesystem::path> studio_bundle = {};  // its pages

  // Where a proxy makes it known: "https://admin.example". The proxy then decides who may come in; else only
  // the user who runs this process may.
  std::optional<std::string> origin = {};

  mcp::OnlineServices online = {};  // for assistants
};

class AdminServer {
 public:
  // Serves when this returns, and not before. `loops` must outlast it.
  static Task<std::unique_ptr<AdminServer>> start(Loops& loops, AdminOptions options);
  ~AdminServer();

  const std::string& origin() const { return app_.origin.text; }

  // An address that signs in whoever opens it first, within a minute. `selection` says what
  // the page shows: "new", "view:ID", "edit:ID", "delete:ID" or "studio:ID".
  std::string launch_address(const std::string& selection = "");

  // Answers no more requests; those under way have until then. Actions go on until finish(), which waits for
  // their ends: they come by themselves when the manager closes.
  Task<> stop(Deadline requests = Deadline(std::chrono::seconds(10)));
  Task<> finish(Deadline actions = Deadline(std::chrono::seconds(10)));

 private:
  AdminServer(Loops& loops, const AdminOptions& options, Origin origin, const http::ServerOptions& server);
  http::Handler handler();
  Task<> open_taken_ports();

  Auth auth_;
  std::shared_ptr<operations::Operations> operations_;
  operations::Runner runner_;
  studio::Queries queries_;
  std::shared_ptr<studio::Bundle> bundle_;
  Metrics metrics_;
  Transfers transfers_;
  Moves moves_;
  mcp::Server assistants_;
  App app_;
  http::Server server_;
  Tasks waiting_;  // for other programs' ports
};

}  // namespace kivo::admin
