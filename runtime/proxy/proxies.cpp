#include "runtime/proxy/proxies.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <map>
#include <utility>

#include "common/async/runtime.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/http/client.h"
#include "common/http/url.h"

namespace kivo::proxy {
namespace {

using http::Request;
using http::Response;
using services::Hold;
using services::Route;

Response refuse(int status, const std::string& error) {
  return http::reply(status, R"({"error":")" + error + R"("})", "application/json");
}

// Keeps the services in use until all of the response has been read.
class HeldBody : public http::Body::Source {
 public:
  HeldBody(http::Body body, std::vector<Hold> holds) : body_(std::move(body)), holds_(std::move(holds)) {}
  Task<std::string_view> read() override { return body_.read(); }
  std::optional<std::uint64_t> size() const override { return body_.size(); }

 private:
  http::Body body_;
  std::vector<Hold> holds_;
};

class Front {
 public:
  Front(std::vector<Route> routes, std::string token, Signal stop)
      : routes_(std::move(routes)), token_(std::move(token)), stop_(std::move(stop)) {}

  Task<Response> handle(Request& request) {
    if (!token_.empty() && !crypto::equal_secrets(request.headers.get("x-kivo-desktop-token"), token_))
      co_return refuse(401, "invalid_desktop_token");
    if (http::has_dot_segment(request.path())) co_return refuse(400, "invalid_path");
    const Route* route = find(request.path());
    if (!route) co_return refuse(404, "not_found");
    try {
      std::vector<Hold> holds = co_await services::use(route->needs);
      co_return co_await forward(*route, request, std::move(holds));
    } catch (const Error& error) {
      static const std::map<std::string, int> answers = {{"service_unavailable", 503},
                                                         {"unreachable", 502},
                                                         {"closed", 502},
                                                         {"bad_response", 502},
                                                         {"timed_out", 504}};
      auto answer = answers.find(error.code());
      if (answer == answers.end()) throw;
      co_return refuse(answer->second, error.code());
    }
  }

 private:
  const Route* find(std::string_view path) const {
    for (const Route& route : routes_)
      if (path.starts_with(route.prefix) &&
          (path.size() == route.prefix.size() || path[route.prefix.size()] == '/'))
        return &route;
    return nullptr;
  }

  Task<Response> forward(const Route& route, Request& request, std::vector<Hold> holds) {
    const bool upgrade = http::is_websocket_upgrade(request.headers);
    Request onward{.method = request.method, .headers = request.headers, .body = request.body};
    onward.target = route.replacement + std::string(request.path_and_query().substr(route.prefix.size()));
    if (!onward.target.starts_with('/')) onward.target.insert(0, "/");
    http::strip_hop_by_hop(onward.headers);
    onward.headers.remove("x-kivo-desktop-token");
    if (!route.host.empty()) onward.headers.set("Host", route.host);
    const http::Address guest{.port = route.port};
    if (!upgrade) {
      Response response = co_await client_.send(guest, std::move(onward));
      http::strip_hop_by_hop(response.headers);
      response.body = http::Body(std::make_shared<HeldBody>(std::move(response.body), std::move(holds)));
      co_return response;
    }
    onward.headers.set("Connection", "Upgrade");
    onward.headers.set("Upgrade", "websocket");
    auto [response, upstream] = co_await client_.upgrade(guest, std::move(onward));
    if (upstream) {
      auto held = std::make_shared<std::vector<Hold>>(std::move(holds));
      response.take_over = [=, stop = stop_](http::Stream client) {
        return pass(client, upstream, held, stop);
      };
    }
    co_return response;
  }

  // A WebSocket stays open as long as both sides like, but doesn't keep the run from ending.
  static Task<> pass(http::Stream client, http::Stream upstream, std::shared_ptr<std::vector<Hold>>,
                     Signal stop) {
    try {
      co_await until(stop, http::tunnel(client, upstream));
    } catch (const Error& error) {
      if (error.code() != "cancelled") throw;
    }
  }

  const std::vector<Route> routes_;
  const std::string token_;
  const Signal stop_;
  http::Client client_;
};

}  // namespace

struct Proxies::State {
  explicit State(Ports ports)
      : front(std::make_shared<Front>(std::move(ports.routes), std::move(ports.desktop_token), stop)),
        server(runtime, [front = front](Request& request) { return front->handle(request); },
               {.only_loopback = false}) {
    server.serve(std::move(ports.http));
    if (ports.postgres)
      tasks.start(runtime.next(), "database port", serve_postgres_port(std::move(*ports.postgres), stop));
  }

  Signal stop;
  Runtime runtime{1, "proxy"};
  std::shared_ptr<Front> front;
  http::Server server;
  Tasks tasks;
};

Proxies::Proxies(Ports ports) : state_(std::make_unique<State>(std::move(ports))) {}

Proxies::~Proxies() { state_->stop.raise(); }

void Proxies::stop(std::function<void()> drained) {
  state_->stop.raise();
  auto drain = [](State& state, std::function<void()> drained) -> Task<> {
    co_await state.server.stop();
    co_await state.tasks.join();
    drained();
  };
  boost::asio::co_spawn(state_->runtime.next(), drain(*state_, std::move(drained)), boost::asio::detached);
}

}  // namespace kivo::proxy
