#include "guests/realtime/pace.h"

#include <algorithm>

namespace kivo::guests::realtime {

Task<> Pace::after(std::string who, size_t size, size_t listeners) {
  constexpr std::int64_t rate = 100;       // bytes in a microsecond, to all listeners together
  constexpr size_t few = 10;               // read no quicker, even if nobody else does
  constexpr std::int64_t ahead = 200'000;  // two megabytes to each of these, half of what may wait for one
  const std::int64_t time = now() * 1000;
  if (heard_.size() > 1000) std::erase_if(heard_, [time](const auto& one) { return one.second <= time; });
  std::int64_t& heard = heard_[std::move(who)];
  heard = std::max(heard, time) + std::int64_t(size) * std::int64_t(std::max(listeners, few)) / rate;
  if (heard > time + ahead) co_await sleep_until((heard - ahead) / 1000);
}

}  // namespace kivo::guests::realtime
