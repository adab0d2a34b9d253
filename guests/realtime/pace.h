// Listeners who fall behind lose their connection. So whoever tells much to many waits until it can have been
// heard.
#pragma once

#include <string>
#include <unordered_map>

#include "guests/lib/loop.h"

namespace kivo::guests::realtime {

class Pace {
 public:
  // Waits where `who` has told more of late than can be read by now.
  Task<> after(std::string who, size_t size, size_t listeners);

 private:
  std::unordered_map<std::string, std::int64_t> heard_;  // when all will be, in microseconds
};

}  // namespace kivo::guests::realtime
