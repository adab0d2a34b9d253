#include "guests/realtime/places.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>

namespace kivo::guests::realtime {

Places::Place::Place(Places& places, std::string owner, std::function<void()> give_up)
    : owner(std::move(owner)), places_(places), give_up_(std::move(give_up)) {
  if (places.taken_.size() >= places.most_) places.make_room();
  places.taken_.push_back(this);
}

void Places::make_room() {
  std::unordered_map<std::string_view, size_t> owned;
  for (const Place* place : taken_) ++owned[place->owner];
  const auto found =
      std::ranges::max_element(taken_, {}, [&owned](const Place* place) { return owned[place->owner]; });
  const Place* place = *found;
  taken_.erase(found);
  place->give_up_();
}

}  // namespace kivo::guests::realtime
