// Listeners who fall behind lose their connection, and whoever is told something costs time that all need. So
// who tells much to many waits until it can have been heard: the longer, the more others do the same.
#pragma once

#include <string>
#include <unordered_map>

#include "guests/lib/loop.h"

namespace kivo::guests::realtime {

class Pace {
 public:
  // Waits where `who` has told more of late than can be heard by now.
  Task<> turn(std::string who) const;
  void told(const std::string& who, size_t size, size_t listeners);

 private:
  std::unordered_map<std::string, std::int64_t> heard_;  // when all will be, in microseconds
};

}  // namespace kivo::guests::realtime
