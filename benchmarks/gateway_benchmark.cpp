// Requests to a project, through the gateway and the runtime's front proxy, against nginx with one worker
// before the same service. Needs Debian's nginx-light and wrk.
//
//   build/gateway_benchmark [seconds]
#include <filesystem>
#include <iostream>
#include <string>
#include <vector>

#include "benchmarks/nginx.h"
#include "common/async/loops.h"
#include "common/http/server.h"
#include "common/sqlite.h"
#include "common/temporary.h"
#include "core/gateway/handler.h"
#include "core/secrets/secrets.h"
#include "runtime/proxy/proxies.h"

namespace kivo {
namespace {

using namespace std::chrono_literals;

// Runs one program in several roles: without a role it is the parent, which starts itself again as
// service, proxy and gateway, each with the port of the one before. A request then passes the
// gateway, the proxy and the service, while nginx leads straight to the same service. The parent
// measures these ways and the service alone, first normally and then with the log store locked.
// The host name here must be the same in the gateway's route and in the request's Host header, or
// the route isn't found.
const std::string project(32, 'a'), host = "p-" + project + ".localhost";

// Each child serves on descriptor 3 until descriptor 0 ends.
void serve(const http::Handler& handler) {
  Loops loops;
  http::Server server(loops, handler);
  server.serve(http::Listener(Fd(3)));
  // Blocks this thread while the loops serve. It returns when the parent's end of the pipe is
  // closed, also if the parent just dies.
  files::read(Fd(0), 1);
  loops.run(server.stop(0s));
}

// The answer is constant and costs next to nothing, so that the differences come from the ways to
// it.
void serve_service() {
  serve([](http::Request&) -> Task<http::Response> {
    co_return http::reply(200, R"([{"id":1,"title":"Metropolis"}])", "application/json");
  });
}

void serve_proxy(std::uint16_t service) {
  // The prefix is replaced by nothing: "/rest/v1/films" reaches the service as "/films". The token
  // has to be the one that serve_gateway() puts into its route.
  proxy::Proxies proxies({.http = http::Listener(Fd(3)),
                          .routes = {{.prefix = "/rest/v1", .replacement = "", .service = {.port = service}}},
                          .desktop_token = "token",
                          .sql = {}});
  files::read(Fd(0), 1);
}

void serve_gateway(std::uint16_t proxy, const std::string& folder, const std::string& secret,
                   const std::string& key) {
  auto routes = std::make_shared<gateway::Routes>();
  gateway::Route route;
  route.runtime = gateway::RouteRuntime{{"127.0.0.1", proxy}, "token", secret, key, key};
  routes->put(host, route);
  auto telemetry = std::make_shared<installation::Telemetry>();
  telemetry->logs().open(folder);
  // A listener closes its descriptor when it goes. The duplicate lets the port be read while
  // descriptor 3 stays open for serve().
  const std::uint16_t port = http::Listener(Fd(::dup(3))).address().port;
  serve(gateway::handler(routes, telemetry, port));
}

void compare(const std::string& self, int seconds) {
  const Temporary folder;
  // The children get only the read end. The write end stays here, and its closing is what tells
  // them to stop.
  Pipe life = make_pipe();
  std::vector<Child> children;
  auto child = [&](std::vector<std::string> arguments) {
    // The socket listens before the child runs, so early connections wait in the system's queue
    // instead of being refused, and nobody has to wait for a child to be ready. The port is read
    // before release() gives the socket away.
    http::Listener listener({"127.0.0.1", 0});
    const std::uint16_t port = listener.address().port;
    const Fd socket = listener.release();
    children.push_back(start({.program = self,
                              .arguments = std::move(arguments),
                              .descriptors = {{0, life.read.get()}, {2, 2}, {3, socket.get()}},
                              .session = true}));  // as nginx: the system shares itself out among sessions
    return port;
  };
  const auto secrets = secrets::make_secrets("benchmark");
  // From the back to the front, as each child is told the port of the one it passes requests to.
  const auto service = child({"service"}), proxy = child({"proxy", std::to_string(service)});
  const auto gateway =
      child({"gateway", std::to_string(proxy), folder.path() / "logs", secrets.jwt_secret, secrets.anon_key});

  const std::uint16_t nginx = http::Listener({"127.0.0.1", 0}).address().port;  // free as soon as this ends
  children.push_back(start_nginx(folder, nginx, service));

  auto url = [](int port) { return "http://127.0.0.1:" + std::to_string(port) + "/rest/v1/films"; };
  const Ways ways = {.through_us = url(gateway),
                     .through_nginx = url(nginx),
                     .straight = url(service),
                     .headers = {"Host: " + host + ":" + std::to_string(gateway),
                                 "apikey: " + secrets.anon_key, "Authorization: Bearer " + secrets.anon_key}};
  const Comparison result = compare_with_nginx(ways, 5, seconds);
  std::cout << "median ratio " << result.ratio << " (at least 0.33 is asked), added to the median "
            << result.added_milliseconds
            << " ms (under 0.5 is asked)\n\nThe log store can't write:" << std::endl;
  SQLite::Database logs((folder / "logs/diagnostics.sqlite").string(), SQLite::OPEN_READWRITE);
  // Takes SQLite's write lock at once and keeps it until `logs` is closed at the end of this
  // function, so the gateway can't write its logs during the second comparison. The database is
  // opened without leave to create it, so it must exist by now.
  logs.exec("BEGIN IMMEDIATE");
  compare_with_nginx(ways, 2, seconds);
}

}  // namespace
}  // namespace kivo

int main(int count, char** arguments) {
  using namespace kivo;
  const std::vector<std::string> words(arguments + 1, arguments + count);
  try {
    if (words.size() == 1 && words[0] == "service") return serve_service(), 0;
    if (words.size() == 2 && words[0] == "proxy") return serve_proxy(std::stoi(words[1])), 0;
    if (words.size() == 5 && words[0] == "gateway")
      return serve_gateway(std::stoi(words[1]), words[2], words[3], words[4]), 0;
    // The link leads to the running program wherever it was started from, so the children are the
    // same build.
    compare(std::filesystem::canonical("/proc/self/exe"), words.empty() ? 3 : std::stoi(words[0]));
  } catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}
