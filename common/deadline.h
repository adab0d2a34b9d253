#pragma once

#include <algorithm>

#include "common/clock.h"

namespace kivo {

// One limit for several steps.
class Deadline {
 public:
  explicit Deadline(AwakeClock::duration time) : end_(AwakeClock::now() + time) {}
  AwakeClock::duration left() const { return std::max(AwakeClock::duration(), end_ - AwakeClock::now()); }

 private:
  AwakeClock::time_point end_;
};

}  // namespace kivo
