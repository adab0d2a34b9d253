// How much memory a container's sockets have taken. For memory.cpp.
#pragma once

#include <chrono>
#include <cstdint>

#include "common/fd.h"

namespace kivo::compute {

// Made and used inside the container.
class Sockets {
 public:
  Sockets();

  // Of pages that the kernel doesn't count, it knows only how many there may be. They are there as far as the
  // machine also has more memory in use than anything else explains.
  std::uint64_t memory(std::uint64_t unexplained);

 private:
  struct Held {
    std::uint64_t counted = 0, possible = 0;  // by the kernel, and in such pages
  };
  using Clock = std::chrono::steady_clock;
  Held local();
  Held network();

  Fd link_;                                // tells about all of them
  std::uint64_t unexplained_before_ = 0;   // while there were no such pages
  std::uint64_t lately_ = 0, before_ = 0;  // the least that they took in this second and the last
  Clock::time_point next_second_{};
};

}  // namespace kivo::compute
