/*
 * Hands each HTTP request to the service of the first route that fits. `handle` checks token and
 * path and turns known errors into JSON refusals, `answer` takes in a function's body and then
 * gets holds on the services that the route needs, and `pass_on` sends the rewritten request.
 * Where a response is still coming, the holds travel with its body or its WebSocket, so the
 * services stay in use until that ends. Requests for the same function share one Calls, which
 * limits them together.
 */
#include "runtime/proxy/front.h"

#include <map>
#include <memory>
#include <utility>

#include "common/crypto.h"
#include "common/error.h"
#include "common/http/client.h"
#include "common/http/url.h"
#include "runtime/proxy/calls.h"

namespace kivo::proxy {
namespace {

using http::Request;
using http::Response;
using services::Hold;
using services::Route;

constexpr std::string_view token_header = "x-kivo-desktop-token";

Response refuse(int status, const std::string& error) {
  return http::reply(status, R"({"error":")" + error + R"("})", "application/json");
}

// A body that is still coming, and keeps the services in use until it has been read.
class HeldBody : public http::Body::Source {
 public:
  HeldBody(http::Body body, std::vector<Hold> holds) : body_(std::move(body)), holds_(std::move(holds)) {}
  Task<std::string_view> read() override { return body_.read(); }
  std::optional<std::uint64_t> size() const override { return body_.size(); }

 private:
  http::Body body_;
  const std::vector<Hold> holds_;
};

// A WebSocket stays open for as long as both sides like, but doesn't keep the run from ending.
Task<> join(http::Stream client, http::Stream service, std::shared_ptr<std::vector<Hold>>, Signal stop) {
  try {
    // The unnamed parameter lives in the coroutine until this ends, and so keeps the services in
    // use. "cancelled" is what a raised `stop` gives, an ordinary end here; other errors go on to
    // the caller.
    co_await until(stop, http::tunnel(client, service));
  } catch (const Error& error) {
    if (error.code() != "cancelled") throw;
  }
}

class Front {
 public:
  Front(std::vector<Route> routes, std::string token, Signal stop)
      : routes_(std::move(routes)), token_(std::move(token)), stop_(std::move(stop)) {
    for (const Route& route : routes_)
      if (!route.function.empty()) calls_[route.function] = std::make_shared<Calls>(route.function);
  }

  Task<Response> handle(Request& request) const {
    if (!token_.empty() && !crypto::equal_secrets(request.headers.get(token_header), token_))
      co_return refuse(401, "invalid_desktop_token");
    const std::string_view path = request.path();
    // Has to come before `find`: /rest/v1/../auth fits the prefix /rest/v1, but is another path to
    // whoever resolves the dots.
    if (http::has_dot_segment(path)) co_return refuse(400, "invalid_path");
    const Route* route = find(path);
    if (!route) co_return refuse(404, "not_found");
    try {
      co_return co_await answer(request, *route);
    } catch (const Error& error) {
      static const std::map<std::string, int> answers = {
          {"service_unavailable", 503}, {"unreachable", 502},  {"closed", 502},   {"function_busy", 503},
          {"function_timeout", 504},    {"bad_response", 502}, {"timed_out", 504}};
      auto answer = answers.find(error.code());
      if (answer == answers.end()) throw;
      Response refusal = refuse(answer->second, error.code());
      if (error.code() == "function_busy") refusal.headers.set("Retry-After", "1");
      co_return refusal;
    }
  }

 private:
  const Route* find(std::string_view path) const {
    // The order of the routes decides where several fit. The prefix must end where a segment does:
    // /rest/v1 fits /rest/v1 and /rest/v1/films, but not /rest/v10.
    for (const Route& route : routes_)
      if (path.starts_with(route.prefix) &&
          (path.size() == route.prefix.size() || path[route.prefix.size()] == '/'))
        return &route;
    return nullptr;
  }

  Task<Response> answer(Request& request, const Route& route) const {
    const auto calls = calls_.find(route.function);
    const bool is_call = calls != calls_.end();
    // The body comes before the holds, so that a client who sends slowly doesn't keep the services
    // in use.
    if (is_call) co_await calls->second->receive(request);
    auto holds = services::try_hold(route.needs);
    if (!holds) holds = co_await until(request.gone, services::use(route.needs));
    // For a function, this task is awaited inside Calls::answer, once there is a place. It owns
    // the holds already, so the services stay in use while it waits.
    auto passed_on = pass_on(request, route, std::move(*holds));
    co_return co_await (is_call ? calls->second->answer(request, std::move(passed_on))
                                : std::move(passed_on));
  }

  Task<Response> pass_on(Request& request, const Route& route, std::vector<Hold> holds) const {
    Request onward = rewrite(request, route);
    if (!http::is_websocket_upgrade(request.headers) || !route.function.empty()) {
      Response response = co_await client_.send(route.service, std::move(onward));
      http::strip_hop_by_hop(response.headers);
      // A body that is there as a whole needs its services no longer, and the holds end with this
      // coroutine. One still coming has to take them along.
      if (!response.body.content())
        response.body = http::Body(std::make_shared<HeldBody>(std::move(response.body), std::move(holds)));
      co_return response;
    }
    // `rewrite` has removed these two with the other hop-by-hop headers, but the service needs
    // them to switch protocols.
    onward.headers.set("Connection", "Upgrade");
    onward.headers.set("Upgrade", "websocket");
    http::Client::Upgrade upgrade = co_await client_.upgrade(route.service, std::move(onward));
    if (upgrade.stream) {
      auto held = std::make_shared<std::vector<Hold>>(std::move(holds));
      upgrade.response.take_over = [stream = upgrade.stream, held, stop = stop_](http::Stream client) {
        return join(client, stream, held, stop);
      };
    }
    co_return std::move(upgrade.response);
  }

  // The request as the service sees it, which knows nothing of its prefix but what the header tells.
  static Request rewrite(Request& request, const Route& route) {
    Request onward{
        .method = request.method, .headers = request.headers, .body = request.body, .gone = request.gone};
    onward.target = route.replacement + request.path_and_query().substr(route.prefix.size());
    // With the prefix /rest/v1 and an empty replacement, /rest/v1/films?a becomes /films?a, but
    // /rest/v1?x leaves just ?x, which becomes /?x.
    if (!onward.target.starts_with('/')) onward.target.insert(0, "/");
    http::strip_hop_by_hop(onward.headers);
    onward.headers.remove(token_header);
    onward.headers.set("X-Forwarded-Prefix", route.prefix);
    onward.headers.set("X-Forwarded-For", http::client_address(request));
    if (!route.host.empty()) onward.headers.set("Host", route.host);
    return onward;
  }

  const std::vector<Route> routes_;
  const std::string token_;
  const Signal stop_;
  const http::Client client_;
  std::map<std::string, std::shared_ptr<Calls>> calls_;  // by functions
};

}  // namespace

http::Handler front(std::vector<Route> routes, std::string token, Signal stop) {
  auto front = std::make_shared<const Front>(std::move(routes), std::move(token), std::move(stop));
  // The task that `handle` returns uses the Front without owning it, so a copy of this handler
  // must outlive its requests.
  return [front](Request& request) { return front->handle(request); };
}

}  // namespace kivo::proxy
