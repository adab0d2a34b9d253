// People who hear each other and the database at once, over WebSocket.
#include <ctime>

#include "common/text_file.h"
#include "guests/lib/settings.h"
#include "guests/lib/system.h"
#include "guests/realtime/client.h"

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
  Caller caller;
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
  for (Json one : messages) {  // all of them may be sent, or none is
    const std::string topic = plain_topic(*one["topic"].text());
    if (one["private"].is_true() &&
        !(co_await may_write(service.members_database, caller, topic, "broadcast")).value_or(false))
      co_return answer_error(response, 403, "The policies don't let you speak in " + topic);
  }
  const std::string owner = owner_of(caller, request.client());
  for (Json one : messages) {
    const size_t listeners = service.hub.broadcast(
        "realtime:" + plain_topic(*one["topic"].text()), one["private"].is_true(),
        json::object({{"type", "broadcast"},
                      {"event", one["event"]},
                      {"payload", one["payload"] ? json::Value(one["payload"]) : json::Source("{}")}}));
    co_await service.pace.after(owner, one.source().size(), listeners);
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

void put_out(Service& service, const MemberPtr& member, std::string_view why) {
  member->tell("system", json::object({{"extension", "system"},
                                       {"status", "error"},
                                       {"message", why},
                                       {"channel", plain_topic(member->topic)}}));
  member->tell("phx_close", "{}");
  service.hub.leave(member);
}

// Asks the policies anew what the members of private topics may do, one after the other.
Task<> renew_permissions(Service& service) {
  while (true) {
    while (service.hub.empty()) co_await service.hub.changed.wait();
    const Time begin = now();
    std::map<std::string, std::vector<MemberPtr>> alike;
    service.hub.each([&](const MemberPtr& member) {
      if (member->closed_topic) alike[member->caller.claims + '\0' + member->topic].push_back(member);
    });
    for (const auto& [name, members] : alike) {
      const Caller caller = members[0]->caller;
      const auto may =
          co_await permission_for(service.members_database, caller, plain_topic(members[0]->topic));
      for (const MemberPtr& member : members) {
        if (!may || !member->socket || member->caller.claims != caller.claims) continue;
        member->may = *may;
        if (!may->shows) service.hub.show(member, "");
        if (!may->hears)
          put_out(service, member, "The policies don't let you hear this private topic any more");
      }
    }
    co_await sleep_until(begin + minute / 2);
  }
}

// Ends what tokens allowed once they have ended, and forgets old messages.
Task<> tidy(Service& service) {
  for (int turn = 0;; ++turn) {
    while (service.hub.empty()) co_await service.hub.changed.wait();
    service.hub.each([&](const MemberPtr& member) {
      if (!member->end || member->end > time(nullptr)) return;
      put_out(service, member, "The access token has ended");
    });
    if (turn % 720 == 0)
      co_await service.members_database.ask(
          {.role = "service_role", .claims = "{}"},
          "delete from realtime.messages where inserted_at < now() - interval '3 days'");
    co_await sleep_until(now() + 5 * second);
  }
}

Task<int> serve_members(Service& service, int listener) {
  co_await service.database.make_missing(schema_sql);
  start(service.follower.run());
  start(tidy(service));
  start(renew_permissions(service));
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
