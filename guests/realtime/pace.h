// Listeners who fall behind lose their connection, and whoever is told something costs time that all need. So
// who tells much to many waits until it can have been heard: the longer, the more others do the same. These
// share the time by addresses, and then those at one address.
#pragma once

#include <string>
#include <unordered_map>

#include "guests/lib/loop.h"
#include "guests/realtime/places.h"

namespace kivo::guests::realtime {

class Pace {
 public:
  // Waits where `who` has told more of late than can be heard by now.
  Task<> turn(Owner who) const;
  void told(const Owner& who, size_t size, size_t listeners);

 private:
  using Users = std::unordered_map<std::string, std::int64_t>;  // when all will be heard, in microseconds
  std::unordered_map<std::string, Users> addresses_;
};

}  // namespace kivo::guests::realtime
