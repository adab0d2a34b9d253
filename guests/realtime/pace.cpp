#include "guests/realtime/pace.h"

#include <algorithm>

namespace kivo::guests::realtime {

Task<> Pace::turn(Owner who) const {
  constexpr std::int64_t ahead = 200'000;  // two megabytes to each of a few, half of what may wait for one
  while (true) {
    const auto users = addresses_.find(who.address);
    if (users == addresses_.end()) break;
    const auto heard = users->second.find(who.user);
    if (heard == users->second.end()) break;
    const std::int64_t next = heard->second - ahead / std::int64_t(addresses_.size() * users->second.size());
    if (next <= now() * 1000) break;
    co_await sleep_until(next / 1000 + 1);
  }
}

void Pace::told(const Owner& who, size_t size, size_t listeners) {
  constexpr std::int64_t each = 10,
                         rate = 100;  // microseconds for a listener, and bytes in one to all of them
  constexpr size_t few = 10;          // read no quicker, even if nobody else does
  const std::int64_t time = now() * 1000;
  for (auto& [address, users] : addresses_)
    std::erase_if(users, [time](const auto& one) { return one.second <= time; });
  std::erase_if(addresses_, [](const auto& one) { return one.second.empty(); });
  Users& users = addresses_[who.address];
  std::int64_t& heard = users[who.user];
  heard = std::max(heard, time) + std::int64_t(std::max(listeners, few)) *
                                      (each + std::int64_t(size) / rate) *
                                      std::int64_t(addresses_.size() * users.size());  // who share the time
}

}  // namespace kivo::guests::realtime
