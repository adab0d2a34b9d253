#include "guests/realtime/hub.h"

#include <algorithm>
#include <map>

#include "guests/lib/crypto.h"

namespace kivo::guests::realtime {

void Member::tell(std::string event, std::string payload, std::string reference) const {
  if (socket)
    socket->send(write({join, std::move(reference), topic, std::move(event), std::move(payload)}, as_array));
}

void Hub::join(const MemberPtr& member) {
  topics_[place(member->topic, member->closed_topic)].push_back(member);
  changed.raise();
}

void Hub::leave(const MemberPtr& member) {
  const auto topic = topics_.find(place(member->topic, member->closed_topic));
  if (topic == topics_.end() || !std::erase(topic->second, member)) return;
  member->socket = nullptr;
  if (!member->shown.empty()) show(member, "");
  if (topic->second.empty()) topics_.erase(topic);
}

void Hub::broadcast(const std::string& topic, bool closed, const std::string& payload, const Member* self) {
  const auto found = topics_.find(place(topic, closed));
  if (found == topics_.end()) return;
  for (const MemberPtr& member : found->second)
    if (member.get() != self) member->tell("broadcast", payload);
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

void Hub::tell_difference(const MemberPtr& member, const std::string& joins,
                          const std::string& leaves) const {
  const auto found = topics_.find(place(member->topic, member->closed_topic));
  if (found == topics_.end()) return;
  const std::string payload = "{\"joins\":{" + joins + "},\"leaves\":{" + leaves + "}}";
  for (const MemberPtr& other : found->second)
    if (other->sees) other->tell("presence_diff", payload);
}

void Hub::show(const MemberPtr& member, std::string what) {
  const std::string before = member->shown.empty() ? "" : entry(member->key, shown_as(*member));
  member->shown = std::move(what);
  member->shown_reference = random_name().substr(0, 12);
  const std::string after = member->shown.empty() ? "" : entry(member->key, shown_as(*member));
  if (!before.empty() || !after.empty()) tell_difference(member, after, before);
}

std::string Hub::everyone(const Member& member) const {
  std::map<std::string, std::string> all;  // one person may be there several times
  const auto found = topics_.find(place(member.topic, member.closed_topic));
  if (found != topics_.end())
    for (const MemberPtr& other : found->second)
      if (!other->shown.empty()) {
        std::string& metas = all[other->key];
        metas += (metas.empty() ? "" : ",") + shown_as(*other);
      }
  std::string state;
  for (const auto& [key, metas] : all) state += (state.empty() ? "" : ",") + entry(key, metas);
  return "{" + state + "}";
}

}  // namespace kivo::guests::realtime
