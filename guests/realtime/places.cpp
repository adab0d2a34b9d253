/*
 * Keeps count of what the living places hold, and takes from whoever has the most once a limit is
 * passed.
 */
#include "guests/realtime/places.h"

#include <utility>

namespace kivo::guests::realtime {

Places::Place::Place(Places& places, Owner owner, std::function<void()> give_up)
    : owner(std::move(owner)), places_(places), give_up_(std::move(give_up)) {
  // Room is made before the new one is listed, so it can't be the one that gives way.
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
  Place* place = most_owned(taken_, [kind](const Place* one) { return one->amounts_[kind]; });
  // It leaves the list before it is told, so the sums in `has` shrink at once, whenever the place
  // itself is destroyed.
  std::erase(taken_, place);
  place->give_up_();
}

}  // namespace kivo::guests::realtime
