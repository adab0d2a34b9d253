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
  changed.raise();
}

void Hub::leave(const MemberPtr& member) {
  const auto topic = topics_.find(place(member->topic, member->closed_topic));
  if (topic == topics_.end() || !std::erase(topic->second.members, member)) return;
  member->socket = nullptr;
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

// {"key":{"metas":[{"phx_ref":"…",…}]}} of one member.
std::string shown_as(const Member& member) {
  std::string what = "{\"phx_ref\":" + json::quoted(member.shown_reference);
  if (member.shown.size() > 2)
    what += "," + member.shown.substr(1);
  else
    what += "}";
  return what;
}
std::string entry(const std::string& key, const std::string& shown) {
  return json::quoted(key) + ":{\"metas\":[" + shown + "]}";
}

}  // namespace

void Hub::hide_most(const Topic& topic) {
  std::map<std::string_view, size_t> owned;
  for (const MemberPtr& member : topic.members) owned[member->owner] += member->shown_size();
  const MemberPtr most = *std::ranges::max_element(topic.members, {}, [&](const MemberPtr& member) {
    return member->shown.empty() ? 0 : owned[member->owner];
  });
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
  found->second.shown -= member->shown_size();
  const std::string before = member->shown.empty() ? "" : entry(member->key, shown_as(*member));
  member->shown = std::move(what);
  member->shown_reference = random_name().substr(0, 12);
  const std::string after = member->shown.empty() ? "" : entry(member->key, shown_as(*member));
  const auto payload =
      std::make_shared<SharedText>("{\"joins\":{" + after + "},\"leaves\":{" + before + "}}");
  for (const MemberPtr& other : found->second.members)
    if (other->may().sees) other->tell("presence_diff", payload);
  found->second.shown += member->shown_size();
  while (found->second.shown > most) hide_most(found->second);
  return found->second.members.size();
}

std::string Hub::everyone(const Member& member) const {
  std::map<std::string, std::string> all;  // one person may be there several times
  const auto found = topics_.find(place(member.topic, member.closed_topic));
  if (found != topics_.end())
    for (const MemberPtr& other : found->second.members)
      if (!other->shown.empty()) {
        std::string& metas = all[other->key];
        metas += (metas.empty() ? "" : ",") + shown_as(*other);
      }
  std::string state;
  for (const auto& [key, metas] : all) state += (state.empty() ? "" : ",") + entry(key, metas);
  return "{" + state + "}";
}

}  // namespace kivo::guests::realtime
