/*
 * Checks and decodes what guests pass in: paths from their memory, and the times to set on a file.
 */
#include "runtime/host/arguments.h"

#include "common/text.h"

namespace kivo::host {

std::string read_path(Call& call, uint32_t address, uint32_t size) {
  constexpr uint32_t most = 1 << 16;  // far more than any path has, and not the guest's whole memory
  call.memory.check(address, size);
  // Comes before the copy, so that a huge size allocates nothing.
  if (size > most) throw Errno::nametoolong;
  std::string path = call.memory.read_bytes(address, size);
  if (!is_utf8(path)) throw Errno::ilseq;
  return path;
}

Times read_times(uint64_t accessed, uint64_t modified, uint32_t flags) {
  auto change = [](uint64_t value, uint32_t flags) -> Times::Change {
    if (flags == 3) throw Errno::inval;
    if (flags == 2) return Times::Now();
    if (flags == 1) return value;
    return {};
  };
  if (flags > 15) throw Errno::inval;
  // Flags of 6 give 2 for the access time, now, and 1 for the other, the value passed.
  return {change(accessed, flags & 3), change(modified, flags >> 2)};
}

}  // namespace kivo::host
