// People who hear each other and the database at once, over WebSocket.
#include <ctime>

#include "common/text_file.h"
#include "guests/lib/settings.h"
#include "guests/lib/system.h"
#include "guests/realtime/client.h"
#include "guests/realtime/watch.h"

// The table of messages, made where it is missing.
KIVO_TEXT_FILE(schema_sql, "guests/realtime/schema.sql");

namespace kivo::guests::realtime {
namespace {

// Sends without a socket.
Task<> send_all(Service& service, Request& request, Response& response) {
  const auto text = co_await request.text(1 << 20);
  if (!text)
    co_return answer_error(response, request.trouble(),
                           "The body didn't arrive, or has more than a megabyte");
  Caller caller{.role = "", .claims = "", .presence = request.presence, .address = request.client()};
  const std::string key = request.headers.get("apikey");
  if (request.headers.find("authorization") || key.empty()) {
    const Identity who = identify(request, service.secret);
    if (!who.refusal.empty() || !request.headers.find("authorization"))
      co_return answer_error(response, 401, who.refusal.empty() ? "This needs a key" : who.refusal);
    caller = who.caller;
  } else {
    std::int64_t end = 0;
    if (const std::string why = read_caller(service, key, caller, end); !why.empty())
      co_return answer_error(response, 401, why);
  }
  std::string trouble;
  const auto body = Json::read(*text, &trouble);
  if (!body)
    co_return answer_error(response, 422, trouble.empty() ? "The body must be JSON" : "The body " + trouble);
  const Json messages = (*body)["messages"];
  if (!messages.is_array()) co_return answer_error(response, 422, "messages is a list");
  if (const std::string why = misunderstood(*body, "messages["); !why.empty())
    co_return answer_error(response, 422, why);
  for (Json one : messages) {
    const std::string why = misunderstood(one, "topic event payload* private?");
    if (!why.empty()) co_return answer_error(response, 422, why);
    if (one["topic"].text().value_or("").empty() || !one["event"].is_text())
      co_return answer_error(response, 422, "A message has a topic and an event");
    if (one.source().size() > most_said) co_return answer_error(response, 413, too_long);
  }
  std::set<std::string> closed;
  for (Json one : messages)
    if (one["private"].is_true()) closed.insert(plain_topic(*one["topic"].text()));
  const auto may = co_await may_speak(service.members_database, caller, std::move(closed));
  if (!may) co_return answer_error(response, 503, "The database can't say just now what you may do there");
  if (!*may) co_return answer_error(response, 403, "The policies don't let you speak in all of these topics");
  const Owner owner = owner_of(caller, caller.address);
  for (Json one : messages) {
    co_await service.pace.turn(owner);
    const size_t listeners = service.hub.broadcast(
        "realtime:" + plain_topic(*one["topic"].text()), one["private"].is_true(),
        json::object({{"type", "broadcast"},
                      {"event", one["event"]},
                      {"payload", one["payload"] ? json::Value(one["payload"]) : json::Source("{}")}}));
    service.pace.told(owner, one.source().size(), listeners);
  }
  response.status = 202;
}

Task<> handle(Service& service, Request& request, Response& response) {
  const auto parameters = read_parameters(request.query);
  if (!parameters) co_return answer_error(response, 400, "The parameters aren't well formed");
  if (request.method == "GET" && request.path == "/socket/websocket")
    co_return co_await talk(service, request, response, *parameters);
  if (request.method == "POST" && request.path == "/api/broadcast")
    co_return co_await send_all(service, request, response);
  answer_error(response, 404, "There is no such address");
}

// Forgets old messages.
Task<> tidy(Service& service) {
  while (true) {
    while (service.hub.empty()) co_await service.hub.changed.wait();
    co_await service.members_database.ask(
        {.role = "service_role", .claims = "{}"},
        "delete from realtime.messages where inserted_at < now() - interval '3 days'");
    co_await sleep_until(now() + 60 * minute);
  }
}

Task<int> serve_members(Service& service, int listener) {
  co_await service.database.make_missing(schema_sql);
  start(service.follower.run());
  start(tidy(service));
  start(watch_rights(service));
  co_return co_await serve(
      {listener}, [&](Request& request, Response& response) { return handle(service, request, response); });
}

// What the release is asked to do, in the words of the platform's own.
std::string expression(int count, char** arguments) {
  for (int at = 1; at + 1 < count; ++at)
    if (std::string_view(arguments[at]) == "--eval") return arguments[at + 1];
  return "";
}

}  // namespace
}  // namespace kivo::guests::realtime

int main(int count, char** arguments) {
  using namespace kivo::guests;
  static realtime::Service service{
      .login = {.host = needed("DB_HOST"),
                .port = int(number_setting("DB_PORT", 5432)),
                .user = needed("DB_USER"),
                .password = needed("DB_PASSWORD"),
                .database = needed("DB_NAME"),
                .settings = {{"application_name", "realtime"}, {"datestyle", "ISO"}}},
      .secret = needed("API_JWT_SECRET")};
  if (realtime::expression(count, arguments).find("migrate_only") != std::string::npos)
    return run(migrate(service.login, schema_sql), 1);
  const int listener = sys::listen(int(number_setting("PORT", 4000)));
  if (listener < 0) {
    std::fprintf(stderr, "the port can't be listened on\n");
    return 1;
  }
  return run(realtime::serve_members(service, listener));
}
