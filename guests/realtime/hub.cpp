#include "guests/realtime/hub.h"

#include <algorithm>
#include <map>

#include "guests/lib/crypto.h"
#include "guests/realtime/rights.h"

namespace kivo::guests::realtime {

void Member::tell(std::string event, std::string payload) const {
  if (socket) socket->send(write({join, "null", topic, std::move(event), std::move(payload)}, as_array));
}

void Member::tell(std::string event, const SharedTextPtr& payload, std::string_view begin,
                  std::string_view end) const {
  if (!socket) return;
  const Envelope around = envelope({join, "null", topic, std::move(event), ""}, as_array);
  socket->send(around.begin + std::string(begin), payload, std::string(end) + around.end);
}

void Hub::join(const MemberPtr& member) {
  topics_[place(member->topic, member->closed_topic)].members.push_back(member);
  if (!member->wishes.empty()) listeners_.insert(member);
  changed.raise();
}

void Hub::leave(const MemberPtr& member) {
  const auto topic = topics_.find(place(member->topic, member->closed_topic));
  if (topic == topics_.end() || !std::erase(topic->second.members, member)) return;
  member->socket = nullptr;
  listeners_.erase(member);
  show(member, "");
  if (topic->second.members.empty()) topics_.erase(topic);
}

size_t Hub::broadcast(const std::string& topic, bool closed, std::string payload, const Member* self) {
  const auto found = topics_.find(place(topic, closed));
  if (found == topics_.end()) return 0;
  const auto shared = std::make_shared<SharedText>(std::move(payload));
  for (const MemberPtr& member : found->second.members)
    if (member.get() != self && member->may().hears) member->tell("broadcast", shared);
  return found->second.members.size();
}

namespace {

// {"phx_ref":"…",…}, or "" if it shows nothing.
std::string shown_as(const Member& member) {
  if (member.shown.empty()) return "";
  return "{\"phx_ref\":" + json::quoted(member.shown_reference) +
         (member.shown.size() > 2 ? "," + member.shown.substr(1) : "}");
}

// What people show, by their keys: one person may be there several times.
struct People {
  void add(const std::string& key, const std::string& shown) {
    if (shown.empty()) return;
    std::string& metas = all[key];
    metas += (metas.empty() ? "" : ",") + shown;
  }
  std::string text() const {  // {"key":{"metas":[…]}}
    std::string text;
    for (const auto& [key, metas] : all)
      text += (text.empty() ? "" : ",") + json::quoted(key) + ":{\"metas\":[" + metas + "]}";
    return "{" + text + "}";
  }
  std::map<std::string, std::string> all;
};

}  // namespace

void Hub::hide_most(const Topic& topic) {
  const MemberPtr most = most_owned(topic.members, [](const MemberPtr& one) { return one->shown_size(); });
  show(most, "");
  most->tell("system", json::object({{"extension", "presence"},
                                     {"status", "error"},
                                     {"message", "You aren't shown any longer: others need the room"},
                                     {"channel", plain_topic(most->topic)}}));
}

size_t Hub::show(const MemberPtr& member, std::string what) {
  constexpr size_t most = 1 << 20;
  const auto found = topics_.find(place(member->topic, member->closed_topic));
  if (found == topics_.end() || (what.empty() && member->shown.empty())) return 0;
  Topic& topic = found->second;
  const auto change = topic.changed.try_emplace(member, shown_as(*member)).first;
  topic.shown -= member->shown_size();
  member->shown = std::move(what);
  member->shown_reference = random_name().substr(0, 12);
  topic.shown += member->shown_size();
  if (member->shown.empty() && change->second.empty()) topic.changed.erase(change);  // nobody has heard of it
  if (!std::exchange(topic.telling, true)) start(tell_shown(found->first));
  while (topic.shown > most) hide_most(topic);
  return topic.members.size();
}

// What changes while the others still hear of the last changes is told together: when a thousand leave, it
// isn't a thousand times that all the others hear of one.
Task<> Hub::tell_shown(std::string place) {
  co_await pace_.turn({"", place});
  const auto found = topics_.find(place);
  if (found == topics_.end()) co_return;
  found->second.telling = false;
  People joins, leaves;
  for (const auto& [member, before] : std::exchange(found->second.changed, {})) {
    joins.add(member->key, shown_as(*member));
    leaves.add(member->key, before);
  }
  if (joins.all.empty() && leaves.all.empty()) co_return;
  const auto payload =
      std::make_shared<SharedText>("{\"joins\":" + joins.text() + ",\"leaves\":" + leaves.text() + "}");
  for (const MemberPtr& other : found->second.members)
    if (other->may().sees) other->tell("presence_diff", payload);
  pace_.told({"", place}, payload->text.size(), found->second.members.size());
}

std::string Hub::everyone(const Member& member) const {
  People people;
  const auto found = topics_.find(place(member.topic, member.closed_topic));
  if (found != topics_.end())
    for (const MemberPtr& other : found->second.members) people.add(other->key, shown_as(*other));
  return people.text();
}

}  // namespace kivo::guests::realtime
