#include "guests/realtime/pace.h"

#include <algorithm>

namespace kivo::guests::realtime {

Task<> Pace::turn(std::string who) const {
  constexpr std::int64_t ahead = 200'000;  // two megabytes to each of a few, half of what may wait for one
  for (auto one = heard_.find(who); one != heard_.end(); one = heard_.find(who)) {
    const std::int64_t next = one->second - ahead / std::int64_t(heard_.size());
    if (next <= now() * 1000) break;
    co_await sleep_until(next / 1000 + 1);
  }
}

void Pace::told(const std::string& who, size_t size, size_t listeners) {
  constexpr std::int64_t each = 10,
                         rate = 100;  // microseconds for a listener, and bytes in one to all of them
  constexpr size_t few = 10;          // read no quicker, even if nobody else does
  const std::int64_t time = now() * 1000;
  std::erase_if(heard_, [time](const auto& one) { return one.second <= time; });
  std::int64_t& heard = heard_[who];
  heard = std::max(heard, time) + std::int64_t(std::max(listeners, few)) *
                                      (each + std::int64_t(size) / rate) *
                                      std::int64_t(heard_.size());  // who share the time
}

}  // namespace kivo::guests::realtime
