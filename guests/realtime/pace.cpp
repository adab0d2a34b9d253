#include "guests/realtime/pace.h"

#include <algorithm>

namespace kivo::guests::realtime {
namespace {

constexpr std::int64_t ahead = 200'000;  // two megabytes to each of a few, half of what may wait for one

}  // namespace

Task<> Pace::turn(std::string who) const {
  for (auto one = heard_.find(who); one != heard_.end() && one->second > now() * 1000 + ahead;
       one = heard_.find(who))
    co_await sleep_until((one->second - ahead) / 1000 + 1);
}

void Pace::told(const std::string& who, size_t size, size_t listeners) {
  constexpr std::int64_t each = 10,
                         rate = 100;  // microseconds for a listener, and bytes in one to all of them
  constexpr size_t few = 10;          // read no quicker, even if nobody else does
  const std::int64_t time = now() * 1000;
  std::erase_if(heard_, [time](const auto& one) { return one.second <= time; });
  const auto busy = std::ranges::count_if(
      heard_, [&](const auto& one) { return one.first != who && one.second > time + ahead / 2; });
  const auto many = std::int64_t(std::max(listeners, few));
  std::int64_t& heard = heard_[who];
  heard = std::max(heard, time) + many * (each + std::int64_t(size) / rate) * (busy + 1);
}

}  // namespace kivo::guests::realtime
