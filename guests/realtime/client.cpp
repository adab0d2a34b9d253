#include "guests/realtime/client.h"

#include <algorithm>

#include "guests/realtime/watch.h"

namespace kivo::guests::realtime {
namespace {

constexpr size_t most_shown = 16 << 10;  // by a member, to everyone who comes

// What a member wants to show, without the reference by which others know it: that is ours to give.
std::string without_reference(Json shown) {
  std::string members;
  for (const auto& [name, value] : shown.members())
    if (name != "phx_ref")
      members += (members.empty() ? "" : ",") + json::quoted(name) + ":" + std::string(value.source());
  return "{" + members + "}";
}

// What a member of a topic can say there.

Task<> depart(Client& client, MemberPtr, const Message& message, Json) {
  leave(client, message.topic);
  client.reply(message, true, "{}");
  client.socket.send(
      write({message.join, message.reference, message.topic, "phx_close", "{}"}, client.as_array));
  co_return;
}

Task<> take_token(Client& client, MemberPtr member, const Message& message, Json payload) {
  const std::string token = payload["access_token"].text().value_or("");
  Caller caller = member->caller;
  std::int64_t end = 0;
  const std::string why = read_caller(client.service, token, caller, end);
  if (!why.empty()) co_return client.refuse(message, why);
  const size_t size = member->size - member->caller.claims.size() + caller.claims.size();
  if (!client.may_remember(*member, size))
    co_return client.refuse(message, "This token is too long for so many topics");
  member->size = size;
  client.count();
  member->caller = std::move(caller);
  member->end = end;
  const Time asked = now();
  const auto may = co_await ask_permission(client.service, member);
  if (may && member->socket) renew(client.service, member, *may, asked);
}

Task<> tell(Client& client, MemberPtr member, const Message& message, Json) {
  if (!member->may().speaks)
    co_return client.refuse(message, "The policies don't let you speak in this topic");
  if (message.payload.size() > most_said) co_return client.refuse(message, too_long);
  const size_t listeners = client.service.hub.broadcast(message.topic, member->closed_topic, message.payload,
                                                        member->hears_itself ? nullptr : member.get());
  if (member->wants_answers) client.reply(message, true, "{}");
  client.service.pace.told(client.place.owner, message.payload.size(), listeners);
}

Task<> show(Client& client, MemberPtr member, const Message& message, Json payload) {
  const std::string event = lower_ascii(payload["event"].text().value_or(""));
  const Json shown = payload["payload"];
  if (!member->may().shows)
    co_return client.refuse(message, "The policies don't let you show yourself in this topic");
  if ((event != "track" && event != "untrack") || (shown && !shown.is_object()))
    co_return client.refuse(message, "presence is track, with an object, or untrack");
  if (shown.source().size() + member->key.size() > most_shown)
    co_return client.refuse(message, "What a client shows has at most 16 KiB");
  const size_t listeners =
      client.service.hub.show(member, event == "untrack" ? "" : without_reference(shown));
  client.count();
  client.reply(message, true, "{}");
  client.service.pace.told(client.place.owner, shown.source().size(), listeners);
}

Task<> refuse_event(Client& client, MemberPtr, const Message& message, Json) {
  client.refuse(message, "Unknown event: " + message.event);
  co_return;
}

template <Task<> (*answer)(Client&, MemberPtr, const Message&, Json)>
Task<> as_member(Client& client, const Message& message, Json payload) {
  const auto found = client.members.find(message.topic);
  if (found == client.members.end() || !found->second->socket)  // it may have ended with its token
    co_return client.refuse(message, "You aren't in this topic");
  co_await answer(client, found->second, message, payload);
}

struct Event {
  std::string_view name;
  bool waits;  // until others had their turn
  Task<> (*answer)(Client&, const Message&, Json payload);
};
constexpr Event events[] = {{"phx_join", true, join},
                            {"phx_leave", false, as_member<depart>},
                            {"access_token", false, as_member<take_token>},
                            {"broadcast", true, as_member<tell>},
                            {"presence", true, as_member<show>}};
constexpr Event unknown = {"", false, as_member<refuse_event>};

Task<> take(Client& client, const Message& message) {
  const auto payload = Json::read(message.payload);
  if (message.topic == "phoenix" && message.event == "heartbeat") co_return client.reply(message, true, "{}");
  const Event* event = std::ranges::find(events, message.event, &Event::name);
  if (event == std::end(events)) event = &unknown;
  if (event->waits) co_await client.service.pace.turn(client.place.owner);
  co_await event->answer(client, message, *payload);
}

}  // namespace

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
    co_await service.attention.turn({address, ""});
    service.attention.told({address, ""}, text->size(), 0);
    std::string trouble;
    if (const auto message = read_message(*text, trouble))
      co_await take(client, *message);
    else
      socket.close(1003, trouble.empty() ? "This is no message" : "The message " + trouble);
  }
  while (!client.members.empty()) leave(client, client.members.begin()->first);
}

}  // namespace kivo::guests::realtime
