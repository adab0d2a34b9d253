#include "guests/realtime/places.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>

namespace kivo::guests::realtime {

Places::Place::Place(Places& places, std::string owner, std::function<void()> give_up)
    : owner(std::move(owner)), places_(places), give_up_(std::move(give_up)) {
  if (places.taken_.size() >= places.most_) places.make_room(false);
  places.taken_.push_back(this);
}

void Places::Place::wish(size_t count) {
  wishes_ = count;
  const auto all = [this] {
    size_t sum = 0;
    for (const Place* place : places_.taken_) sum += place->wishes_;
    return sum;
  };
  while (all() > places_.most_wishes_) places_.make_room(true);
}

void Places::make_room(bool for_wishes) {
  const auto size = [for_wishes](const Place* place) { return for_wishes ? place->wishes_ : 1; };
  std::unordered_map<std::string_view, size_t> owned;
  for (const Place* place : taken_) owned[place->owner] += size(place);
  const auto found = std::ranges::max_element(
      taken_, {}, [&](const Place* place) { return size(place) ? owned[place->owner] : 0; });
  const Place* place = *found;
  taken_.erase(found);
  place->give_up_();
}

}  // namespace kivo::guests::realtime
