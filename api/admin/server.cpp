#include "api/admin/server.h"

#include "common/async/blocking.h"
#include "common/async/signal.h"
#include "common/failures.h"
#include "common/http/lent_port.h"
#include "common/http/owner.h"
#include "common/print.h"
#include "core/hosted/connections.h"
#include "core/records/rules.h"

namespace kivo::admin {

using namespace std::chrono_literals;

namespace {

Origin origin_of(const std::string& address) {
  const std::string text = records::validate_origin(address);
  return {text, text.substr(text.find("://") + 3)};
}

http::ServerOptions server_options(const http::Address& address, bool behind_proxy) {
  http::ServerOptions options = {.http2 = true};
  options.head_size = 1 << 20;  // browsers send the cookies of every program on this machine's address
  if (behind_proxy) return options;
  options.refuse = http::only_this_user(address, "open this administration");
  if (!options.refuse)
    print_line("This system doesn't reveal who owns a connection, so its other users can try to sign in to " +
               address.text());
  return options;
}

// Pages that were written for the hosted platform may end an address with a slash.
http::Handler without_last_slash(http::Handler handler) {
  return [handler = std::move(handler)](http::Request& request) {
    const std::string_view path = request.path();
    // Takes away one slash and leaves the query alone: "/api/platform/projects/?a=1" loses the
    // character at 22 and becomes "/api/platform/projects?a=1". Addresses outside this prefix stay
    // as they came.
    if (path.starts_with("/api/platform/") && path.ends_with('/'))
      request.target.erase(request.target.find(path) + path.size() - 1, 1);
    return handler(request);
  };
}

}  // namespace

// The members are built in the order in which the header declares them, so app_ has to stay behind
// all that it is made from, and server_ behind app_, since handler() already reads app_ here.
AdminServer::AdminServer(Loops& loops, const AdminOptions& options, Origin origin,
                         const http::ServerOptions& server)
    : auth_(options.password_hash),
      operations_(
          std::make_shared<operations::Operations>(options.manager->installation()->administration())),
      runner_(loops, operations_),
      queries_(options.manager),
      bundle_(options.studio_bundle ? std::make_shared<studio::Bundle>(*options.studio_bundle) : nullptr),
      metrics_(loops, options.manager, operations_, bundle_),
      transfers_(options.manager->installation()->cache() / "backup-transfers", loops.next()),
      moves_(loops),
      assistants_(loops, options.manager, queries_, runner_, *operations_,
                  options.manager->installation()->administration(), origin.text, options.online),
      app_{std::move(origin),
           options.assets,
           options.manager,
           operations_,
           runner_,
           queries_,
           metrics_,
           auth_,
           assistants_,
           &transfers_,
           moves_,
           options.launch_at_login,
           bundle_},
      server_(loops, handler(), server) {}

AdminServer::~AdminServer() = default;

Task<std::unique_ptr<AdminServer>> AdminServer::start(Loops& loops, AdminOptions options) {
  if (!std::filesystem::is_regular_file(options.assets / "index.html"))
    throw Error("Administration assets missing; run npm run build");
  std::optional<http::Listener> socket;
  try {
    socket = co_await http::listen({"127.0.0.1", options.port});
  } catch (const Error&) {
    throw Error::because(sentence_of("administration_port_in_use"));
  }
  // The address is read from the bound socket, and the constructor needs the origin, so listening
  // has to come first.
  const Origin origin = origin_of(options.origin.value_or("http://" + socket->address().text()));
  const http::ServerOptions server_settings = server_options(socket->address(), options.origin.has_value());
  // The constructor is private, which rules out make_unique. The lambda may refer to the locals
  // because this coroutine waits for its end.
  auto server = co_await blocking(
      [&] { return std::unique_ptr<AdminServer>(new AdminServer(loops, options, origin, server_settings)); });
  try {
    // Done before serving, so that no request can begin a move or a connection while the remains
    // of the last are cleared.
    server->moves_.remove(options.manager,
                          co_await blocking([&] { return moves::recover(*options.manager); }));
    co_await hosted::recover_connections(options.manager->installation());
  } catch (const std::exception& error) {  // everything else can be used
    print_line(std::string("Cannot tidy up after the last connection or move to the hosted platform: ") +
               error.what());
  }
  co_await server->metrics_.start();
  co_await server->assistants_.start();
  server->server_.serve(std::move(*socket));  // last: clients wait until all else stands
  server->waiting_.start(loops.next(), "ports of metrics and assistants", server->open_taken_ports());
  co_return server;
}

// Another program may have one of them. What needs it comes by itself once it's free, and nobody waits for
// that.
Task<> AdminServer::open_taken_ports() {
  for (bool are_open = false; !are_open;) {
    co_await sleep_for(2s);
    // Both calls are made in each round, whatever the other returns; only their results are
    // joined. A port that is still taken therefore doesn't keep the other from being tried.
    const bool metrics = co_await metrics_.retry(), assistants = co_await assistants_.retry();
    are_open = metrics && assistants;
  }
}

http::Handler AdminServer::handler() {
  http::Router router;
  add_session_routes(router, app_);
  add_settings_routes(router, app_);
  add_project_routes(router, app_);
  add_operation_routes(router, app_);
  add_platform_routes(router, app_);
  add_query_routes(router, app_);
  add_content_routes(router, app_);
  add_metadata_routes(router, app_);
  add_service_routes(router, app_);
  add_gateway_routes(router, app_);
  add_assistant_routes(router, app_);
  add_backup_routes(router, app_);
  add_hosted_routes(router, app_);
  add_move_routes(router, app_);
  add_function_routes(router, app_);
  add_addon_routes(router, app_);
  router.otherwise(pages(app_));
  // The outermost wrapper works on the answer last, so a refusal by the guard gets the security
  // headers too.
  return with_security_headers(guarded(without_last_slash(router), app_.origin, auth_));
}

std::string AdminServer::launch_address(const std::string& selection) {
  // The token stands behind the "#", a part of the address that browsers don't send to a server.
  // With a selection the end reads "/#launch=TOKEN&selection=edit:ID".
  return app_.origin.text + "/#launch=" + auth_.launch() +
         (selection.empty() ? "" : "&selection=" + selection);
}

Task<> AdminServer::stop(Deadline requests) {
  // First, because its task retries metrics and assistants and could otherwise open a port after
  // they have stopped.
  co_await waiting_.stop();
  co_await queries_.stop();
  co_await assistants_.stop(requests);
  co_await metrics_.stop();
  // One deadline covers both waits: if the assistants took 4 of 10 seconds, the server gets the
  // remaining 6.
  co_await server_.stop(requests.left());
}

Task<> AdminServer::finish(Deadline actions) {
  co_await moves_.stop(actions.left());
  co_await runner_.stop(actions.left());
}

}  // namespace kivo::admin
