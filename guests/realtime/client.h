// What a client says in its topics.
#pragma once

#include "guests/lib/text.h"
#include "guests/realtime/service.h"

namespace kivo::guests::realtime {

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

  // Tells how much it has of what all share.
  void count() const {
    size_t wishes = 0, bytes = 0;
    for (const auto& [topic, member] : members) {
      wishes += member->wishes.size();
      bytes += member->size + member->shown_size();
    }
    place.has(Places::wishes, wishes);
    place.has(Places::bytes, bytes);
  }
  // False if that would be too much in all, besides what it shows.
  bool may_remember(const Member& one, size_t size) const {
    for (const auto& [topic, member] : members)
      if (member.get() != &one) size += member->size;
    return size <= 256 << 10;
  }
};

Task<> join(Client& client, const Message& message, Json payload);
void leave(Client& client, const std::string& topic);

// What somebody may do in a topic. None if the database can't tell just now.
Task<std::optional<Permission>> ask_permission(Service& service, MemberPtr member);

// Speaks with a client over WebSocket, until one of them leaves.
Task<> talk(Service& service, Request& request, Response& response, const std::vector<Parameter>& parameters);

}  // namespace kivo::guests::realtime
