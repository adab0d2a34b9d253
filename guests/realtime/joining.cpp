// How clients come into topics: with what they want to hear, as far as they may.
#include <algorithm>

#include "guests/lib/crypto.h"
#include "guests/lib/operators.h"
#include "guests/realtime/client.h"
#include "guests/realtime/wishes.h"

namespace kivo::guests::realtime {
namespace {

constexpr size_t most_wishes = 100;  // in a topic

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
    co_await service.follower.tried.wait(until);
  if (trouble.empty() && !service.follower.ready()) trouble = "The database doesn't tell its changes";
  member->counts_on_changes = trouble.empty();
  member->tell("system",
               json::object({{"extension", "postgres_changes"},
                             {"status", trouble.empty() ? "ok" : "error"},
                             {"message", trouble.empty() ? "Changes are told from here on" : trouble},
                             {"channel", plain_topic(member->topic)}}));
}

}  // namespace

Task<std::optional<Permission>> ask_permission(Service& service, MemberPtr member) {
  if (!member->closed_topic) co_return Permission{true, true, true, true};
  co_return (
      co_await permissions_for(service.members_database, member->caller, {plain_topic(member->topic)}))[0];
}

void leave(Client& client, const std::string& topic) {
  const auto found = client.members.find(topic);
  if (found == client.members.end()) return;
  const MemberPtr member = found->second;
  client.members.erase(found);
  client.count();
  client.service.hub.leave(member);
}

Task<> join(Client& client, const Message& message, Json payload) {
  Service& service = client.service;
  std::erase_if(client.members, [](const auto& one) { return !one.second->socket; });  // who was put out
  if (!message.topic.starts_with("realtime:") || message.topic.size() == 9)
    co_return client.refuse(message, "A topic is realtime:NAME");
  if (const std::string why = misunderstood(payload, "config{ access_token"); !why.empty())
    co_return client.refuse(message, why);
  Caller caller{.role = "", .claims = "", .presence = client.presence, .address = client.address};
  std::int64_t end = 0;
  const std::string token = payload["access_token"].text().value_or(client.key);
  std::string wishes, why = read_caller(service, token, caller, end);
  if (!why.empty()) co_return client.refuse(message, why);
  const auto member = std::make_shared<Member>();
  member->owner = owner_of(caller, client.address);
  member->caller = std::move(caller);
  member->end = end;
  member->size = 1024 + message.topic.size() + message.join.size() + payload["config"].source().size() +
                 member->caller.claims.size();
  if (!client.may_remember(*member, member->size))
    co_return client.refuse(message, "This connection is in too many topics");
  member->as_array = client.as_array;
  member->topic = message.topic;
  member->join = message.join;
  why = read_config(service, payload["config"], *member, wishes);
  if (!why.empty()) co_return client.refuse(message, why);
  const Time asked = now();
  const auto may = co_await ask_permission(service, member);
  if (!may) co_return client.refuse(message, "The database can't say just now what you may do here");
  if (!may->hears)
    co_return client.refuse(message, "The policies don't let you hear what is said in this private topic");
  co_await service.follower.begin();

  if (const auto before = client.members.find(message.topic); before != client.members.end())
    before->second->tell("phx_close", "{}");
  leave(client, message.topic);
  member->allow(*may, asked);
  member->socket = &client.socket;
  client.members[message.topic] = member;
  client.place.owner = member->owner;
  client.count();
  service.hub.join(member);
  client.reply(message, true, "{\"postgres_changes\":[" + wishes + "]}");
  if (may->sees) {
    std::string state = service.hub.everyone(*member);
    const size_t size = state.size();
    member->tell("presence_state", std::move(state));
    service.pace.told(member->owner, size, 1);
  }
  if (member->wishes.empty() && service.follower.ready()) co_return;
  std::string trouble = co_await check_wishes(service, member);  // a client's next message waits for it
  start(begin_changes(service, member, std::move(trouble)));
}

}  // namespace kivo::guests::realtime
