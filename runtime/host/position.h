#pragma once

#include <unistd.h>

#include <cstdint>
#include <limits>

#include "common/mutex.h"
#include "runtime/host/errors.h"

namespace kivo::host {

// Where an open file that the host itself keeps is read and written next.
class Position {
 public:
  // Reads or writes on from here: `move` gets the position and may change it.
  template <class Move>
  auto advance(Move&& move) {
    Lock lock(lock_);
    return move(at_);
  }

  uint64_t seek(int64_t offset, int whence, uint64_t size) {
    Lock lock(lock_);
    uint64_t base = whence == SEEK_SET ? 0 : whence == SEEK_CUR ? at_ : size, next = base + offset;
    if (offset < 0 && next > base) throw Errno::inval;
    if (next > uint64_t(std::numeric_limits<int64_t>::max())) throw Errno::overflow;
    return at_ = next;
  }

 private:
  Mutex lock_;
  uint64_t at_ GUARDED_BY(lock_) = 0;
};

}  // namespace kivo::host
