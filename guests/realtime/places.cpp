#include "guests/realtime/places.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>
#include <utility>

namespace kivo::guests::realtime {

Places::Place::Place(Places& places, std::string owner, std::function<void()> give_up)
    : owner(std::move(owner)), places_(places), give_up_(std::move(give_up)) {
  if (places.taken_.size() >= places.most_[connections]) places.make_room(connections);
  places.taken_.push_back(this);
}

void Places::Place::has(Kind kind, size_t amount) {
  const bool more = amount > std::exchange(amounts_[kind], amount);
  const auto all = [this, kind] {
    size_t sum = 0;
    for (const Place* place : places_.taken_) sum += place->amounts_[kind];
    return sum;
  };
  while (more && all() > places_.most_[kind]) places_.make_room(kind);
}

void Places::make_room(Kind kind) {
  std::unordered_map<std::string_view, size_t> owned;
  for (const Place* place : taken_) owned[place->owner] += place->amounts_[kind];
  const auto found = std::ranges::max_element(
      taken_, {}, [&](const Place* place) { return place->amounts_[kind] ? owned[place->owner] : 0; });
  const Place* place = *found;
  taken_.erase(found);
  place->give_up_();
}

}  // namespace kivo::guests::realtime
