// People who hear each other and the database at once, over WebSocket.
#include <algorithm>
#include <ctime>

#include "common/text_file.h"
#include "guests/lib/crypto.h"
#include "guests/lib/operators.h"
#include "guests/lib/settings.h"
#include "guests/lib/system.h"
#include "guests/lib/text.h"
#include "guests/realtime/changes.h"
#include "guests/realtime/pace.h"
#include "guests/realtime/places.h"
#include "guests/realtime/wishes.h"

// The table of messages, made where it is missing.
KIVO_TEXT_FILE(schema_sql, "guests/realtime/schema.sql");

namespace kivo::guests::realtime {
namespace {

// What policies and types run is others' work, and can go back to the rights of who signed in. These are
// none; all of the project's own roles have one password.
Login without_rights(Login login) {
  login.user = "authenticator";
  return login;
}

struct Service {
  Login login;
  std::string secret;
  Database database{{.login = login, .usual = 2, .most = 4}};
  Database members_database{{.login = without_rights(login)}};  // for what is asked with their rights
  Hub hub = {};
  Follower follower{login, database, members_database, hub};
  Places places{1900, 20'000};  // of the 2000 clients that can be served; the others ask and go
  Room room{64 << 20};          // for what all have us remember
  Pace pace = {};
  std::int64_t wishes = 0;  // so many were there
};

// What one connection may have us remember, and a member show to everyone who comes.
constexpr size_t most_remembered = 256 << 10, most_shown = 16 << 10, most_wishes = 100;
constexpr size_t most_said = 256 << 10;  // in one message
constexpr char too_long[] = "A message has at most 256 KiB";

// A connection, which may be in many topics.
struct Client {
  Service& service;
  WebSocket& socket;
  Places::Place& place;
  std::string key, address;
  std::shared_ptr<const Presence> presence;
  bool as_array;
  std::map<std::string, MemberPtr> members = {};  // by topic

  void reply(const Message& to, bool fine, std::string response) const {
    socket.send(
        write({to.join, to.reference, to.topic, "phx_reply",
               json::object({{"status", fine ? "ok" : "error"}, {"response", json::Source(response)}})},
              as_array));
  }
  void refuse(const Message& to, std::string_view reason) const {
    reply(to, false, json::object({{"reason", reason}}));
  }
  size_t remembered() const {
    size_t sum = 0;
    for (const auto& [topic, member] : members) sum += member->size;
    return sum;
  }
  void count_wishes() const {
    size_t sum = 0;
    for (const auto& [topic, member] : members) sum += member->wishes.size();
    place.wish(sum);
  }
};

// Whom a token stands for, and until when; or why not.
std::string read_caller(const Service& service, const std::string& token, Caller& caller, std::int64_t& end) {
  const Token read = read_token(token, service.secret);
  if (!read.refusal.empty()) return read.refusal;
  const Json claims = *Json::read(read.claims);
  caller.role = claims["role"].text().value_or("anon");
  caller.claims = read.claims;
  const std::string_view seconds = claims["exp"].source();
  end = whole_number(seconds.substr(0, seconds.find('.'))).value_or(0);
  return "";
}

// Who has the connections of a caller: a user, or all who come from one address with the same key.
std::string owner_of(const Caller& caller, const std::string& address) {
  return caller.role + ' ' + (*Json::read(caller.claims))["sub"].text().value_or(address);
}

// "column=operation.value"
bool read_filter(const std::string& text, Wish& wish) {
  const size_t sign = text.find('='), dot = text.find('.', sign == text.npos ? 0 : sign);
  if (text.empty()) return true;
  if (sign == text.npos || dot == text.npos || !sign) return false;
  wish.column = text.substr(0, sign);
  wish.operation = text.substr(sign + 1, dot - sign - 1);
  wish.value = text.substr(dot + 1);
  const Operator* known = find_operator(wish.operation);
  if (!known || !known->live) return false;
  if (wish.operation == "in") {
    if (!wish.value.starts_with('(') || !wish.value.ends_with(')')) return false;
    wish.value = "{" + wish.value.substr(1, wish.value.size() - 2) + "}";
    return true;
  }
  return true;
}

// Reads the settings of a join. Gives what is wrong with them, or "".
std::string read_config(Service& service, Json config, Member& member, std::string& wishes) {
  const Json broadcast = config["broadcast"], presence = config["presence"],
             changes = config["postgres_changes"];
  for (const auto& [object, known] :
       {std::pair<Json, const char*>{config, "broadcast{ presence{ postgres_changes[ private?"},
        {broadcast, "ack? self?"},
        {presence, "key"}})
    if (const std::string why = misunderstood(object, known); !why.empty()) return why;
  member.closed_topic = config["private"].is_true();
  member.wants_answers = broadcast["ack"].is_true();
  member.hears_itself = broadcast["self"].is_true();
  member.key = presence["key"].text().value_or("");
  if (member.key.empty()) member.key = random_uuid();
  for (Json one : changes) {
    if (!one.is_object()) return "postgres_changes is a list of objects";
    if (const std::string why = misunderstood(one, "event schema table filter"); !why.empty()) return why;
    auto text = [&](const char* name, const char* otherwise) { return one[name].text().value_or(otherwise); };
    Wish wish{.id = ++service.wishes,
              .event = text("event", "*"),
              .schema = text("schema", "public"),
              .table = text("table", "")};
    if (wish.table == "*") wish.table.clear();
    if (wish.event != "*" && std::ranges::find(events, wish.event, &Event::name) == std::end(events))
      return "There is no event " + wish.event;
    if (!read_filter(text("filter", ""), wish)) return "A filter is column=operation.value";
    if (member.wishes.size() == most_wishes) return "A topic can have 100 entries of postgres_changes";
    wishes += (wishes.empty() ? "" : ",") + json::object({{"id", wish.id},
                                                          {"event", wish.event},
                                                          {"schema", wish.schema},
                                                          {"table", text("table", "*")},
                                                          {"filter", text("filter", "")}});
    member.wishes.push_back(std::move(wish));
  }
  return "";
}

// Gives why changes can't be followed, or "".
Task<std::string> check_wishes(Service& service, MemberPtr member) {
  std::string trouble;
  for (size_t at = 0; at < member->wishes.size(); ++at) {
    Wish wish = member->wishes[at];
    const std::string why =
        co_await check_wish(service.database, service.members_database, member->caller, wish);
    if (at < member->wishes.size()) member->wishes[at] = wish;
    if (!why.empty()) trouble = why;
  }
  if (!trouble.empty()) member->wishes.clear();
  co_return trouble;
}

// Tells when changes are really followed, or why they can't be. The first listener waits for all that is
// being written, which may take a minute and then another.
Task<> begin_changes(Service& service, MemberPtr member, std::string trouble) {
  for (const Time until = now() + 3 * minute;
       trouble.empty() && member->socket && !service.follower.ready() && now() < until;)
    co_await service.follower.became_ready.wait(until);
  if (trouble.empty() && !service.follower.ready()) trouble = "The database doesn't tell its changes";
  member->counts_on_changes = trouble.empty();
  member->tell("system",
               json::object({{"extension", "postgres_changes"},
                             {"status", trouble.empty() ? "ok" : "error"},
                             {"message", trouble.empty() ? "Changes are told from here on" : trouble},
                             {"channel", plain_topic(member->topic)}}));
}

// Finds out what the policies allow a member. False if it may not hear anything there.
Task<bool> set_permission(Service& service, Member& member) {
  if (member.closed_topic)
    member.may = (co_await permission_for(service.members_database, member.caller, plain_topic(member.topic)))
                     .value_or(Permission());
  co_return member.may.hears;
}

void leave(Client& client, const std::string& topic) {
  const auto found = client.members.find(topic);
  if (found == client.members.end()) return;
  const MemberPtr member = found->second;
  client.members.erase(found);
  client.count_wishes();
  client.service.hub.leave(member);
}

Task<> join(Client& client, const Message& message, Json payload) {
  Service& service = client.service;
  if (!message.topic.starts_with("realtime:") || message.topic.size() == 9)
    co_return client.refuse(message, "A topic is realtime:NAME");
  if (const std::string why = misunderstood(payload, "config{ access_token"); !why.empty())
    co_return client.refuse(message, why);
  Caller caller{.role = "", .claims = "", .presence = client.presence, .address = client.address};
  std::int64_t end = 0;
  const std::string token = payload["access_token"].text().value_or(client.key);
  std::string wishes, why = read_caller(service, token, caller, end);
  if (!why.empty()) co_return client.refuse(message, why);
  const auto member = std::make_shared<Member>(service.room, owner_of(caller, client.address));
  member->caller = std::move(caller);
  member->end = end;
  member->size = 1024 + message.topic.size() + message.join.size() + message.payload.size() +
                 member->caller.claims.size();
  if (client.remembered() + member->size > most_remembered || !member->memory.resize(member->size))
    co_return client.refuse(message, "This connection is in too many topics");
  member->as_array = client.as_array;
  member->topic = message.topic;
  member->join = message.join;
  why = read_config(service, payload["config"], *member, wishes);
  if (!why.empty()) co_return client.refuse(message, why);
  if (!co_await set_permission(service, *member))
    co_return client.refuse(message, "The policies don't let you hear what is said in this private topic");

  if (const auto before = client.members.find(message.topic); before != client.members.end())
    before->second->tell("phx_close", "{}");
  leave(client, message.topic);
  member->socket = &client.socket;
  client.members[message.topic] = member;
  client.place.owner = member->owner;
  client.count_wishes();
  service.hub.join(member);
  client.reply(message, true, "{\"postgres_changes\":[" + wishes + "]}");
  if (member->may.sees) {
    std::string state = service.hub.everyone(*member);
    const size_t size = state.size();
    member->tell("presence_state", std::move(state));
    co_await service.pace.after(member->owner, size, 1);
  }
  if (member->wishes.empty()) co_return;
  std::string trouble = co_await check_wishes(service, member);  // a client's next message waits for it
  start(begin_changes(service, member, std::move(trouble)));
}

// What a member wants to show, without the reference by which others know it: that is ours to give.
std::string without_reference(Json shown) {
  std::string members;
  for (const auto& [name, value] : shown.members())
    if (name != "phx_ref")
      members += (members.empty() ? "" : ",") + json::quoted(name) + ":" + std::string(value.source());
  return "{" + members + "}";
}

Task<> take(Client& client, const Message& message) {
  const auto payload = Json::read(message.payload);
  if (message.topic == "phoenix" && message.event == "heartbeat") co_return client.reply(message, true, "{}");
  if (message.event == "phx_join") co_return co_await join(client, message, *payload);
  const auto found = client.members.find(message.topic);
  if (found == client.members.end() || !found->second->socket)  // it may have ended with its token
    co_return client.refuse(message, "You aren't in this topic");
  const MemberPtr member = found->second;

  if (message.event == "phx_leave") {
    leave(client, message.topic);
    client.reply(message, true, "{}");
    co_return client.socket.send(
        write({message.join, message.reference, message.topic, "phx_close", "{}"}, client.as_array));
  }
  if (message.event == "access_token") {
    const std::string token = (*payload)["access_token"].text().value_or("");
    const std::string why = read_caller(client.service, token, member->caller, member->end);
    if (!why.empty()) co_return client.refuse(message, why);
    if (co_await set_permission(client.service, *member) || !member->socket) co_return;
    member->tell("phx_close", "{}");
    co_return leave(client, message.topic);
  }
  if (message.event == "broadcast") {
    if (!member->may.speaks)
      co_return client.refuse(message, "The policies don't let you speak in this topic");
    if (message.payload.size() > most_said) co_return client.refuse(message, too_long);
    const size_t listeners = client.service.hub.broadcast(
        message.topic, member->closed_topic, message.payload, member->hears_itself ? nullptr : member.get());
    if (member->wants_answers) client.reply(message, true, "{}");
    co_return co_await client.service.pace.after(member->owner, message.payload.size(), listeners);
  }
  if (message.event == "presence") {
    const std::string event = lower_ascii((*payload)["event"].text().value_or(""));
    const Json shown = (*payload)["payload"];
    if (!member->may.shows)
      co_return client.refuse(message, "The policies don't let you show yourself in this topic");
    if ((event != "track" && event != "untrack") || (shown && !shown.is_object()))
      co_return client.refuse(message, "presence is track, with an object, or untrack");
    if (shown.source().size() + member->key.size() > most_shown)
      co_return client.refuse(message, "What a client shows has at most 16 KiB");
    const auto listeners =
        client.service.hub.show(member, event == "untrack" ? "" : without_reference(shown));
    if (!listeners) co_return client.refuse(message, "There is no room for more that you show");
    client.reply(message, true, "{}");
    co_return co_await client.service.pace.after(member->owner, shown.source().size(), *listeners);
  }
  client.refuse(message, "Unknown event: " + message.event);
}

void answer_error(Response& response, int status, std::string_view message) {
  response.status = status;
  response.headers.set("Content-Type", "application/json");
  response.body = json::object({{"message", message}});
}

Task<> talk(Service& service, Request& request, Response& response,
            const std::vector<Parameter>& parameters) {
  auto parameter = [&](const char* name) {
    const std::string* value = find(parameters, name);
    return value ? *value : std::string();
  };
  const std::string key =
      parameter("apikey").empty() ? request.headers.get("x-api-key") : parameter("apikey");
  Caller caller;
  std::int64_t end = 0;
  if (const std::string why = read_caller(service, key, caller, end); !why.empty())
    co_return answer_error(response, 403, why);
  const std::string version = parameter("vsn");
  if (!version.empty() && version != "1.0.0" && version != "2.0.0")
    co_return answer_error(response, 400, "vsn is 1.0.0 or 2.0.0");
  const std::string address = request.client();
  WebSocket socket(response);
  if (!co_await socket.accept(request)) co_return;
  Places::Place place(service.places, owner_of(caller, address), [&socket] {
    socket.close(1013, "Others need this connection's place");
    socket.hang_up();
  });
  Client client{service, socket, place, key, address, request.presence, version == "2.0.0"};
  while (const auto text = co_await socket.read(minute)) {
    std::string trouble;
    if (const auto message = read_message(*text, trouble))
      co_await take(client, *message);
    else
      socket.close(1003, trouble.empty() ? "This is no message" : "The message " + trouble);
  }
  while (!client.members.empty()) leave(client, client.members.begin()->first);
}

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
