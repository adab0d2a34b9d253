#include "core/gateway/handler.h"

#include <chrono>

#include "common/async/permits.h"
#include "common/async/signal.h"
#include "common/error.h"
#include "common/http/client.h"
#include "common/http/url.h"
#include "core/clerks/clerks.h"
#include "core/gateway/admission.h"
#include "core/gateway/log_entry.h"
#include "core/gateway/requests.h"

namespace kivo::gateway {
namespace {

using http::Request, http::Response;
using namespace std::chrono_literals;

constexpr std::uint64_t largest_body = 256 << 20, largest_source_image = 16 << 20;
constexpr std::uint64_t largest_reason = 4096;
constexpr auto longest_wait_for_rendering = 10s;

// ------------------------------------------------------------------------- Images

// Two for one project, which may let us wait for the picture. Then a thousand bytes of it can take a
// gigabyte.
Permits renderings(3, 2, 1), painted(3, 2);

Task<Response> render(clerks::Clerks& painters, Response stored, Rendering rendering, std::string project,
                      std::string client) {
  Permits::Permit place, room;
  try {
    place = co_await at_most(longest_wait_for_rendering, renderings.take(project, client));
  } catch (const Error&) {
    co_return message(429, "image_renderer_busy");
  }
  std::string source;
  try {
    stored.body.limit(largest_source_image);
    source = co_await at_most(30s, stored.body.text());
  } catch (const std::exception&) {
    co_return message(400, "invalid_or_oversized_source_image");
  }
  try {
    room = co_await at_most(longest_wait_for_rendering, painted.take(project, client));
  } catch (const Error&) {
    co_return message(429, "image_renderer_busy");
  }
  std::optional<clerks::Answer<clerk::Render>> image;
  try {
    clerks::Clerk painter = co_await painters.take("", std::move(room));  // which has seen nobody's picture
    image = co_await painter.ask(clerk::Render{std::move(rendering.parameters), std::move(rendering.accept)},
                                 std::move(source), 60s);
  } catch (const std::exception&) {
    co_return message(400, "invalid_image_transformation");
  }
  for (const char* stale : {"content-length", "content-encoding", "content-range", "etag"})
    stored.headers.remove(stale);
  stored.headers.set("content-type", image->record.media_type);
  stored.headers.add("vary", "Accept");
  stored.body = std::move(image->text);  // left out by the server where only the head was asked for
  co_return stored;
}

// --------------------------------------------------------------------- The gateway

class Gateway {
 public:
  Gateway(std::shared_ptr<Routes> routes, std::shared_ptr<installation::Telemetry> telemetry,
          std::uint16_t port)
      : routes_(std::move(routes)), telemetry_(std::move(telemetry)), port_(port) {}

  Task<Response> operator()(const Request& request) {
    const auto began = std::chrono::steady_clock::now();
    const std::string_view service = installation::Telemetry::service(request.path());
    const std::optional<std::string> host = authority(request, port_);
    std::shared_ptr<const Route> route = host ? routes_->find(*host) : nullptr;
    if (route && !route->is_open_to(request.peer)) route = nullptr;

    Answer answer = {host ? message(421, "unknown_project") : message(400, "invalid_authority"), ""};
    if (route) answer = co_await this->answer(request, route, *host);

    const int status = answer.response.status;
    const auto took = std::chrono::steady_clock::now() - began;
    if (route) {  // others would push out what projects have logged
      LogEntry entry = log_entry(request, service, status, answer.error,
                                 std::chrono::duration_cast<std::chrono::milliseconds>(took));
      telemetry_->logs().record(host->substr(2, host->find('.') - 2), service, entry.message,
                                std::move(entry.metadata));
    }
    telemetry_->request(service, status, std::chrono::duration<double>(took).count());
    co_return std::move(answer.response);
  }

 private:
  struct Answer {
    Response response;
    std::string error;  // for the log
  };

  // Its errors are its own matter, and may hold anything.
  static bool is_function(const Request& request) {
    return installation::Telemetry::service(request.path()) == "functions";
  }

  static Answer refused(const Refusal& refusal) {
    return {message(refusal.status, refusal.text), refusal.text};
  }

  Task<Answer> answer(const Request& request, std::shared_ptr<const Route> route, std::string host) {
    std::optional<std::string> origin;
    try {
      origin = accepted_origin(request, *route, "http://" + http::authority(host, port_));
    } catch (const Refusal& refusal) {
      co_return refused(refusal);
    }
    Answer answer;
    try {
      answer.response = co_await serve(request, route, host);
      if (!is_function(request)) answer.error = told_error(answer.response);
    } catch (const Refusal& refusal) {
      answer = refused(refusal);
    }
    remove_cors(answer.response.headers);
    if (origin) add_cors(answer.response.headers, *origin, request);
    co_return answer;
  }

  Task<Response> serve(const Request& request, std::shared_ptr<const Route> route, std::string host) {
    if (http::has_dot_segment(request.path())) throw Refusal{400, "invalid_path"};
    if (request.path() == "/compute/v1" || request.path().starts_with("/compute/v1/"))
      throw Refusal{404, "not_found"};
    if (request.method == "OPTIONS" && !asks_about_uploads(request)) co_return http::reply(204);
    if (!route->runtime) throw Refusal{503, "project_stopped"};

    Request forwarded = {.method = request.method,
                         .target = request.path_and_query(),
                         .headers = request.headers,
                         .body = request.body};
    if (!forwarded.target.starts_with('/')) throw Refusal{400, "invalid_path"};
    http::strip_hop_by_hop(forwarded.headers);
    const std::optional<Rendering> rendering = admit(forwarded, *route);
    set_forwarding_headers(forwarded.headers, *route, host, port_, http::client_address(request));
    forwarded.body.limit(largest_body);
    const bool upgrade = http::is_websocket_upgrade(request.headers);
    try {
      Response response = co_await until(
          request.gone, exchange(std::move(forwarded), route->runtime->http, upgrade, rendering, host));
      if (response.status >= 400 && !is_function(request) &&
          response.body.size().value_or(UINT64_MAX) <= largest_reason)
        response.body = co_await until(request.gone, at_most(10s, response.body.text()));
      co_return response;
    } catch (const std::exception& error) {
      const auto* known = dynamic_cast<const Error*>(&error);
      if (known && known->code() == "body_too_large") throw Refusal{413, "body_too_large"};
      const bool gone = request.gone.raised() || (known && known->code() == "body_ended");
      throw gone ? Refusal{499, "client_gone"}  // for the log alone
                 : Refusal{502, "runtime_unavailable"};
    }
  }

  Task<Response> exchange(Request request, http::Address runtime, bool upgrade,
                          std::optional<Rendering> rendering, std::string project) {
    const std::string client(request.headers.get("x-forwarded-for"));
    if (upgrade) co_return co_await switch_protocols(std::move(request), runtime);
    Response response = co_await client_.send(runtime, std::move(request));
    http::strip_hop_by_hop(response.headers);
    if (rendering && response.status / 100 == 2)
      co_return co_await render(painters_, std::move(response), *rendering, std::move(project), client);
    co_return response;
  }

  Task<Response> switch_protocols(Request request, http::Address runtime) {
    request.headers.set("connection", "upgrade");
    request.headers.set("upgrade", "websocket");
    auto [response, upstream] = co_await client_.upgrade(runtime, std::move(request));
    http::strip_hop_by_hop(response.headers);
    if (upstream) {
      response.headers.set("connection", "upgrade");
      response.headers.set("upgrade", "websocket");
      response.take_over = [upstream = upstream](http::Stream client) {
        return http::tunnel(client, upstream);
      };
    }
    co_return std::move(response);
  }

  std::shared_ptr<Routes> routes_;
  std::shared_ptr<installation::Telemetry> telemetry_;
  http::Client client_;                      // keeps connections to the runtimes
  clerks::Clerks painters_{"kivo-painter"};  // they end with this: no database has to learn of it first
  const std::uint16_t port_;
};

}  // namespace

http::Handler handler(std::shared_ptr<Routes> routes, std::shared_ptr<installation::Telemetry> telemetry,
                      std::uint16_t port) {
  auto gateway = std::make_shared<Gateway>(std::move(routes), std::move(telemetry), port);
  return [gateway](Request& request) { return (*gateway)(request); };
}

http::ServerOptions server_options(std::shared_ptr<const Routes> routes, std::uint16_t port) {
  const auto holder = [routes = std::move(routes), port](const Request& request) {
    const std::optional<std::string> host = authority(request, port);
    return http::Holder{host && routes->find(*host) ? *host : "", http::client_address(request)};
  };
  return {.head_size = 64 * 1024, .holder = holder};
}

}  // namespace kivo::gateway
