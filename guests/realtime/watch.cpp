#include "guests/realtime/watch.h"

#include <ctime>
#include <set>

#include "guests/realtime/rights.h"

namespace kivo::guests::realtime {
namespace {

using Members = std::vector<MemberPtr>;

void tell(const Member& member, std::string_view status, std::string_view message) {
  member.tell("system", json::object({{"extension", "system"},
                                      {"status", status},
                                      {"message", message},
                                      {"channel", plain_topic(member.topic)}}));
}

void put_out(Service& service, const MemberPtr& member, std::string_view why) {
  tell(*member, "error", why);
  member->tell("phx_close", "{}");
  service.hub.leave(member);
}

// Asks what the policies allow one user's members by now.
Task<> ask_anew(Service& service, std::string user, Members members, std::set<std::string>& asked_for) {
  std::map<std::string, std::map<std::string, Members>> alike;  // by claims and topic
  for (const MemberPtr& member : members)
    alike[member->caller.claims][plain_topic(member->topic)].push_back(member);
  for (const auto& [claims, topics] : alike)
    for (auto next = topics.begin(); next != topics.end();) {
      const auto first = next;
      std::vector<std::string> names;
      for (; next != topics.end() && names.size() < topics_at_once; ++next) names.push_back(next->first);
      const Member& one = *first->second[0];
      const Caller caller{one.caller.role, claims, nullptr, one.owner.address};
      const Time asked = now();
      const auto answers = co_await permissions_for(service.renewals, caller, std::move(names));
      auto topic = first;
      for (const auto& may : answers)
        for (const MemberPtr& member : topic++->second)
          if (may && member->socket && member->caller.claims == claims) renew(service, member, *may, asked);
    }
  asked_for.erase(user);
}

}  // namespace

void renew(Service& service, const MemberPtr& member, const Permission& may, Time asked) {
  const bool saw = member->may().sees;
  member->allow(may, asked);
  if (!may.shows) service.hub.show(member, "");
  if (!may.hears)
    return put_out(service, member, "The policies don't let you hear this private topic any more");
  if (std::exchange(member->waits, false)) tell(*member, "ok", "You hear this topic again");
  if (may.sees && !saw) member->tell("presence_state", service.hub.everyone(*member));
}

Task<> watch_rights(Service& service) {
  std::set<std::string> asked_for;  // users
  while (true) {
    while (service.hub.empty()) co_await service.hub.changed.wait();
    std::map<std::string, Members> due;
    service.hub.each([&](const MemberPtr& member) {
      if (member->end && member->end <= time(nullptr))
        return put_out(service, member, "The access token has ended");
      if (member->known_until == never) return;
      if (now() >= member->known_until && !std::exchange(member->waits, true))
        tell(*member, "error", "The database can't say what you may do here: until it can, you hear nothing");
      if (now() >= member->known_until - minute / 2 && !asked_for.contains(member->owner.user))
        due[member->owner.user].push_back(member);
    });
    for (auto& [user, members] : due) {
      asked_for.insert(user);
      start(ask_anew(service, user, std::move(members), asked_for));
    }
    co_await sleep_until(now() + 5 * second);
  }
}

}  // namespace kivo::guests::realtime
