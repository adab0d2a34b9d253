/*
 * Shares out a memory in pages of 64 KiB, with one owner number for each page in `owners_`. take()
 * marks the first run of free pages that is long enough, and both ways of giving back end in
 * free(), which zeroes pages before it marks them free, so take() has nothing to clear. `lock_`
 * guards the owners and the two shortcuts, `lowest_` and `left_`; clear() touches none of them.
 */
#include "runtime/postgres/cluster/pages.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <sstream>

#include "common/print.h"
#include "runtime/host/errors.h"

namespace kivo::cluster {

using host::Errno;

// `left_` is declared after `owners_` and so can use its size: 65536 pages less the 4 of the
// control region leave 65532.
Pages::Pages(std::shared_ptr<const engine::SharedMemory> memory)
    : memory_(std::move(memory)), owners_(memory_->type().pages.minimum), left_(owners_.size() - 4) {
  std::fill_n(owners_.begin(), 4, control);
}

uint32_t Pages::take(uint32_t size, Owner owner, size_t has) {
  constexpr size_t little = (64 << 20) / page;
  // In 64 bits, as rounding up a size near 4 GiB would wrap in 32.
  const size_t count = (uint64_t(size) + page - 1) / page;
  Lock guard(lock_);
  // Beyond 1024 pages (64 MiB), an owner may not end up with more than remains for the others.
  // With 1000 pages, 100 more need `left_` to be at least 1200.
  if (has && has + count > little && has + 2 * count > left_) throw Errno::nomem;
  const auto lowest = std::find(owners_.begin() + lowest_, owners_.end(), nobody);
  const auto first = std::search_n(lowest, owners_.end(), count, nobody);
  if (!count || first == owners_.end()) throw Errno::nomem;
  std::fill_n(first, count, owner);
  left_ -= count;
  // When the run lies further up, the gap at `lowest` was too short but is still free, so the
  // search must start there again.
  lowest_ = lowest - owners_.begin() + (first == lowest ? count : 0);
  return uint32_t(first - owners_.begin()) * page;
}

void Pages::give_back(uint32_t address, uint32_t size, Owner owner) {
  const size_t first = address / page, count = size / page;
  Lock guard(lock_);
  if (!size || size % page || address % page || first + count > owners_.size()) throw Errno::inval;
  auto pages = owners_.begin() + first;
  if (std::any_of(pages, pages + count, [&](Owner one) { return one != owner; })) throw Errno::inval;
  free(first, count);
}

void Pages::give_back_all(Owner owner) {
  Lock guard(lock_);
  for (auto first = owners_.begin(); (first = std::find(first, owners_.end(), owner)) != owners_.end();) {
    auto end = std::find_if(first, owners_.end(), [&](Owner one) { return one != owner; });
    free(first - owners_.begin(), end - first);
    first = end;
  }
}

bool Pages::clear(uint32_t address, uint32_t size) {
  return mmap(memory_->data() + address, size, PROT_READ | PROT_WRITE,
              MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0) != MAP_FAILED;
}

void Pages::free(size_t first, size_t count) {
  const bool cleared = clear(uint32_t(first * page), uint32_t(count * page));
  // Lost pages belong to nobody who could return them, and `left_` doesn't count them, so they are
  // never handed out with old data.
  std::fill_n(owners_.begin() + first, count, cleared ? nobody : lost);
  if (cleared) {
    lowest_ = std::min(lowest_, first);
    left_ += count;
  } else {
    print_line((std::ostringstream() << "kivo-wasm: cannot give " << count << " pages at 0x" << std::hex
                                     << first * page << " back to the OS, they stay out of the allocator: "
                                     << strerror(errno))
                   .str());
  }
}

}  // namespace kivo::cluster
