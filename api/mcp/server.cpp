#include "api/mcp/server.h"

#include <sys/mman.h>

#include <cerrno>

#include "api/oauth/profiles.h"
#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/http/files.h"
#include "common/http/owner.h"
#include "core/records/rules.h"

namespace kivo::mcp {

using http::Request, http::Response;
using namespace std::chrono_literals;

namespace {

constexpr const char* setting = "mcp";
constexpr std::uint64_t largest_message = 16 << 20, large_message = 256 << 10, largest_form = 16'384;
constexpr int most_a_minute = 120;

std::string local_origin(std::uint16_t port) { return "http://" + http::authority("127.0.0.1", port); }

void validate(const Settings& settings, const projects::Manager& manager) {
  if (const auto& origin = settings.public_origin)
    if (!origin->starts_with("https://") || records::validate_origin(*origin) != *origin)
      throw named_error("mcp_origin", " a canonical HTTPS origin");
  if (settings.enabled && (settings.port == 0 || settings.port == manager.api_port()))
    throw named_error("mcp_port_is_ours");
}

// What was read of a request. Nothing when it is too large or too slow.
template <class T>
Task<std::optional<T>> promptly(Task<T> reading) {
  try {
    co_return co_await at_most(10s, std::move(reading));
  } catch (const Error& error) {
    if (error.code() != "timed_out" && error.code() != "body_too_large") throw;
    co_return std::nullopt;
  }
}

// The same body once all of it has arrived, in a file.
Task<http::Body> gather(http::Body& body) {
  Fd file(::memfd_create("message", MFD_CLOEXEC));
  if (!file) throw Error::system("cannot make a file in memory");
  for (std::string_view piece; !(piece = co_await body.read()).empty();) files::write(file, piece);
  co_return http::file_body(std::move(file));
}

// Without those that need a server whose address this installation doesn't have, or functions where the
// system runs none.
std::vector<Tool> tools_for(const Services& services) {
  std::vector<Tool> tools = all_tools();
  std::erase_if(tools, [&](const Tool& tool) {
    return (tool.group == "docs" && services.online.documentation.empty()) ||
           (tool.group == "feedback" && services.online.feedback.empty()) ||
           (tool.group == "functions" && !services.manager->can_run_functions());
  });
  return tools;
}

}  // namespace

// ------------------------------------------------------------------------------ Coming and going

struct Server::Listener {
  Listener(Loops& loops, http::Handler handler, const http::ServerOptions& options)
      : server(loops, std::move(handler), options) {}
  http::Server server;
};

Server::Server(Loops& loops, std::shared_ptr<projects::Manager> manager, studio::Queries& queries,
               operations::Runner& runner, operations::Operations& journal,
               const std::filesystem::path& folder, std::string pages, OnlineServices online)
    : loops_(loops),
      credentials_(folder),
      branches_(folder),
      secret_requests_(folder),
      services_{std::move(manager), queries, credentials_,     branches_,
                secret_requests_,   pages,   std::move(online)},
      toolbox_(tools_for(services_)),
      calls_(services_, toolbox_, runner, journal),
      endpoints_{credentials_, [this] { return origins(); }, pages + "/recovery?mcpAuthorize="} {}

Server::~Server() = default;

Task<> Server::start() {
  try {
    const auto kept = co_await blocking([&] {
      const installation::Registry& registry = services_.manager->installation()->registry;
      branches_.tidy([&](const std::string& project) { return registry.has(project); });
      return registry.setting(setting);
    });
    const Settings settings = kept ? record::from_text<Settings>(*kept) : Settings();
    {
      Lock lock(mutex_);
      status_.settings = settings;  // whatever hinders them: a change builds on them
    }
    const auto guard = co_await lock_.write();
    co_await follow(settings, false);
  } catch (const std::exception&) {
    Lock lock(mutex_);
    status_.error = Error::current().message();
  }
}

Task<bool> Server::retry() {
  const auto guard = co_await lock_.write();
  const Settings settings = status().settings;
  if (stopped_ || listener_ || !settings.enabled) co_return true;
  const auto failure = co_await outcome(follow(settings, false));
  co_return !failure || failure->number() != EADDRINUSE;
}

Task<> Server::apply(Settings settings) {
  const auto guard = co_await lock_.write();
  co_await follow(std::move(settings), true);
}

Task<> Server::follow(Settings settings, bool keep) {
  validate(settings, *services_.manager);
  if (stopped_) throw named_error("shutting_down");
  const std::string origin = local_origin(settings.port);
  const bool runs_already = listener_ && status().url == origin + "/mcp";
  std::optional<http::Listener> socket;
  if (settings.enabled && !runs_already) co_await endings_.join();  // one of them may still have this port
  if (settings.enabled && !runs_already)
    within(sentence_of("mcp_port_in_use"), [&] {
      socket.emplace(http::Address{"127.0.0.1", settings.port});
    });
  if (keep)
    co_await services_.manager->installation()->registry.set_setting(setting, record::to_text(settings));

  std::unique_ptr<Listener> before;
  if (!settings.enabled || socket) before = std::move(listener_);
  if (socket) {
    listener_ = std::make_unique<Listener>(loops_, handler(origin), server_options(socket->address()));
    listener_->server.serve(std::move(*socket));
  }
  {
    Lock lock(mutex_);
    status_ = {settings, {}, {}};
    if (settings.enabled) status_.url = origin + "/mcp";
  }
  if (before)
    endings_.start(loops_.next(), "former address for assistants",
                   [](std::unique_ptr<Listener> listener) -> Task<> {
                     co_await listener->server.stop(10s);
                   }(std::move(before)));
}

Task<> Server::stop(Deadline requests) {
  const auto guard = co_await lock_.write();
  stopped_ = true;
  if (listener_) co_await listener_->server.stop(requests.left());
  listener_.reset();
  co_await endings_.join();
}

Server::Status Server::status() const {
  Lock lock(mutex_);
  return status_;
}

oauth::Origins Server::origins() const {
  const Settings settings = status().settings;
  return {local_origin(settings.port), settings.public_origin};
}

// -------------------------------------------------------------------------------------- Requests

http::Handler Server::handler(std::string origin) {
  http::Router router;
  const auto serve = [this](Request& request) { return this->serve(request); };
  router.on("*", "/mcp", serve).on("*", "/mcp/{profile}", serve);
  oauth::add_routes(router, endpoints_);
  return [this, router, origin](Request& request) -> Task<Response> {
    if (const int status = refusal(request, origin)) co_return http::reply(status);
    // Strangers may be slow, but keep nobody out by that: they get a place when their request is complete.
    if (request.path().starts_with("/oauth/")) {
      if (!in_time(request.path())) co_return http::reply(429);
      request.body.limit(largest_form);
      auto body = co_await promptly(request.body.text());
      if (!body) co_return http::reply(413);
      request.body = http::Body(std::move(*body));
    }
    const auto place = places_.try_take(std::string(request.headers.get("authorization")));
    if (!place) co_return http::reply(429, "Too many requests at once; send this one again");
    co_return co_await router(request);
  };
}

// What a proxy passes on is its own, whoever sent it.
http::ServerOptions Server::server_options(const http::Address& address) {
  http::ServerOptions options = {.http2 = true};
  if (auto refuse = http::only_this_user(address, "connect assistants here"))
    options.refuse = [this, refuse](const http::Address& client, const http::Address& listener) {
      return status().settings.public_origin ? "" : refuse(client, listener);
    };
  return options;
}

// Web pages of others must not get in by a name that leads to this machine. 0 for who may pass.
int Server::refusal(const Request& request, const std::string& origin) {
  const http::Headers& headers = request.headers;
  const std::string public_origin = origins().remote.value_or(origin);
  const std::string_view host = headers.get("host"), authority = request.authority();
  if (headers.count("host") != 1 ||
      (host != oauth::authority(origin) && host != oauth::authority(public_origin)))
    return 421;
  if (!authority.empty() && authority != host) return 403;
  const auto sender = headers.find("origin");
  if (headers.count("origin") > 1 || (sender && *sender != origin && *sender != public_origin)) return 403;
  // Pictures and the like come without an origin, and a page could use up by them what the limits leave to
  // assistants. It may lead a person here, though.
  const std::string_view site = headers.get("sec-fetch-site");
  if ((site == "cross-site" || site == "same-site") && headers.get("sec-fetch-dest") != "document")
    return 403;
  return 0;
}

// Who registers again and again keeps nobody from renewing his access.
bool Server::in_time(std::string_view path) {
  Lock lock(mutex_);
  Window& window = path == "/oauth/register" ? registrations_ : authorizations_;
  if (std::chrono::steady_clock::now() - window.start >= 60s) window = {};
  return ++window.count <= most_a_minute;
}

Task<Response> Server::serve(Request& request) {
  const std::string profile = request.parameters.empty() ? "" : request.parameter("profile");
  if (!request.parameters.empty() && !records::is_id(profile)) co_return http::reply(404);
  auto connection = co_await blocking([&] { return admit(request, profile); });
  if (!connection) co_return co_await blocking([&] { return unauthorized(profile); });
  if (request.method != "POST") {
    Response response = http::reply(405);
    response.headers.set("allow", "POST");
    co_return response;
  }
  try {
    co_await blocking([&] { read_address(*connection, request.query().value_or(""), services_); });
  } catch (const std::exception&) {
    co_return http::reply(400, json::to_text({{"error", Error::current().message()}}), "application/json");
  }
  const std::string_view type = request.headers.get("content-type");
  if (!http::same_name(type.substr(0, type.find_first_of("; ")), "application/json"))
    co_return http::reply(415, "Expected request with `Content-Type: application/json`");
  request.body.limit(largest_message);
  if (request.body.size().value_or(largest_message) > large_message) {
    auto arrived = co_await promptly(gather(request.body));  // who is slow keeps nobody out
    if (!arrived) co_return http::reply(413);
    request.body = std::move(*arrived);
    // It takes several times its length, until its tool has handed it on.
    std::optional<Permits::Permit> room;
    const std::string& sender = connection->caller.credential.id;
    if (co_await outcome(at_most(10s, store(large_messages_.take(sender), room)))) co_return http::reply(429);
    connection->room = std::move(*room);
  }
  auto body = co_await promptly(request.body.text());
  if (!body) co_return http::reply(413);
  co_return co_await answer_message(request, std::move(*body), std::move(*connection), {toolbox_, calls_});
}

// A credential that a program got by itself counts only at the address of its profile, and one that a person
// made only at the plain one.
std::optional<Connection> Server::admit(const Request& request, const std::string& profile) {
  constexpr std::string_view scheme = "Bearer ";
  const std::string_view header = request.headers.get("authorization");
  if (request.headers.count("authorization") != 1 || !header.starts_with(scheme)) return std::nullopt;
  const std::string token(header.substr(scheme.size()));
  Connection connection;
  connection.settings = status().settings;
  try {
    credentials_.transaction([&](auto& database) {
      connection.caller.credential = oauth::authenticate(database, token);
      const auto bound = oauth::binding(database, connection.caller.credential.id, origins());
      if ((bound ? bound->id : "") != profile) throw Error("The credential belongs to another address");
      if (!bound) return;
      if (request.headers.get("host") != oauth::authority(bound->profile.origin))
        throw Error("The credential belongs to another host");
      connection.profile_features = bound->profile.features;
    });
  } catch (const Error&) {
    return std::nullopt;
  }
  return connection;
}

// Tells programs that can sign in by themselves where to begin.
Response Server::unauthorized(const std::string& profile) {
  Response response = http::reply(401);
  if (profile.empty()) return response;
  try {
    const std::string issuer = credentials_.transaction(
        [&](auto& database) { return oauth::find_profile(database, profile, origins()).origin; });
    response.headers.set("www-authenticate", "Bearer resource_metadata=\"" + issuer +
                                                 "/.well-known/oauth-protected-resource/mcp/" + profile +
                                                 "\", scope=\"voveraze\"");
  } catch (const Error&) {  // nowhere
  }
  return response;
}

}  // namespace kivo::mcp
