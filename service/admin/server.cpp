/*
 * Puts the administration together and runs it on the local machine. start() checks the assets,
 * binds the port, builds the server and then starts the metrics. Requests pass the security
 * headers and the guard before they reach the router. Shutting down has two parts, stop() and
 * finish(), the latter for the runner of operations.
 */
#include "service/admin/server.h"

#include "common/async/blocking.h"
#include "common/error.h"

namespace kivo::admin {

using namespace std::chrono_literals;

// The socket's address goes into the origin before the socket is moved to serve(). app_ refers to
// the members listed before it, and handler() needs app_ complete.
AdminServer::AdminServer(Runtime& runtime, AdminOptions options, http::Listener socket)
    : auth_(options.password_hash),
      operations_(std::make_shared<operations::Operations>(options.manager->registry().data_directory() /
                                                           "administration")),
      runner_(runtime, operations_),
      queries_(runtime, options.manager),
      metrics_(runtime, options.manager, operations_),
      app_{{"http://" + socket.address().text(), socket.address().text()},
           options.assets,
           options.manager,
           operations_,
           runner_,
           queries_,
           metrics_,
           auth_,
           options.launch_at_login},
      server_(runtime, handler()) {
  server_.serve(std::move(socket));
}

AdminServer::~AdminServer() = default;

Task<std::unique_ptr<AdminServer>> AdminServer::start(Runtime& runtime, AdminOptions options) {
  if (!std::filesystem::is_regular_file(options.assets / "index.html"))
    throw Error("Administration assets missing; run npm run build");
  // Bound to the loopback address, so other machines can't connect.
  http::Listener socket = within("Cannot bind administration port", [&] {
    return http::Listener({"127.0.0.1", options.port});
  });
  auto server = co_await blocking([&] {
    return std::unique_ptr<AdminServer>(new AdminServer(runtime, std::move(options), std::move(socket)));
  });
  co_await server->metrics_.start();
  co_return server;
}

http::Handler AdminServer::handler() {
  http::Router router;
  add_session_routes(router, app_);
  add_settings_routes(router, app_);
  add_project_routes(router, app_);
  add_operation_routes(router, app_);
  router.otherwise(pages(app_));
  // The guard wraps the router with its fallback, so pages go through it too; the headers are
  // outermost and cover its refusals.
  return with_security_headers(guarded(router, app_.origin, auth_));
}

std::string AdminServer::launch_address(const std::string& selection) {
  // Browsers don't send what follows the # to the server, so the launch code stays out of the
  // request line.
  return app_.origin.text + "/#launch=" + auth_.launch() +
         (selection.empty() ? "" : "&selection=" + selection);
}

Task<> AdminServer::stop() {
  co_await queries_.stop();
  co_await metrics_.stop();
  co_await server_.stop(10s);
}

Task<> AdminServer::finish() { co_await runner_.stop(10s); }

}  // namespace kivo::admin
