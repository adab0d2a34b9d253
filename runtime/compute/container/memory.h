// How much memory a container has taken, wherever the kernel keeps it. For this room.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>

#include "common/fd.h"

namespace kivo::compute {

// Made and used inside the container, by a process that may look at all others there.
class MemoryInUse {
 public:
  MemoryInUse();

  // Bytes of all processes, of the files that they wrote, and of what no process may have mapped: shared
  // areas, which count as large as they are, and what waits in sockets.
  std::uint64_t measure();

 private:
  using Clock = std::chrono::steady_clock;
  std::uint64_t in_sockets();

  std::uint64_t in_network_ = 0;
  Clock::time_point next_look_at_network_{};
  Fd sockets_;                                    // tells about all of them
  std::map<std::uint64_t, std::uint64_t> areas_;  // sizes by number: a part that nobody maps any more stays
};

}  // namespace kivo::compute
