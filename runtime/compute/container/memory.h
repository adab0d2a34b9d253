// How much memory a container has taken, wherever the kernel keeps it. For this room.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <string>

#include "common/fd.h"

namespace kivo::compute {

// Made and used inside the container, by a process that may look at all others there.
class MemoryInUse {
 public:
  explicit MemoryInUse(Fd wishes);  // as limit_app() gives them

  // Counts the bytes of all processes, of the files that they wrote, and of what no process may have mapped:
  // shared areas, which count as large as they are, and what waits in sockets and pipes.
  bool exceeds(std::uint64_t limit);

  // Readable when a process wants a shared area, and waits for it until grant() is called.
  int wishes() const { return wishes_.get(); }
  void grant();

 private:
  using Clock = std::chrono::steady_clock;
  bool counts_more_than(std::uint64_t limit);
  std::uint64_t measure(bool exactly);
  std::uint64_t in_unix_sockets();
  std::uint64_t in_network();
  void note_new_area(const std::string& thread, std::uint64_t size);

  Fd wishes_;
  Fd sockets_;                                    // tells about all of them
  std::map<std::uint64_t, std::uint64_t> areas_;  // sizes by number: a part that nobody maps any more stays
  std::uint64_t largest_unseen_ = 0;              // of those areas that didn't show in time
  std::uint64_t rarely_counted_ = 0;              // what takes milliseconds to find out
  Clock::time_point next_count_{};
  std::uint64_t newest_ = 0;         // process at the last look
  std::uint64_t counted_twice_ = 0;  // as several processes had it, at the last exact look
  Clock::time_point next_exact_look_{};
};

}  // namespace kivo::compute
