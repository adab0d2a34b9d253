// The lowest pages of the memory, which the host and all processes read and write:
//
//     4096  128 control blocks of 64 bytes, one for each seat
//    12288  semaphores, in cells of 8 bytes, up to the end of the fourth page
#pragma once

#include "runtime/engine/engine.h"

namespace kivo::cluster {

constexpr int seats = 128;  // 0 is never taken

constexpr uint32_t control_block(int seat) { return 4096 + 64 * uint32_t(seat); }
constexpr uint32_t first_cell = 12288, end_of_cells = 4 * 65536, cell_size = 8;

// The words of a control block.
constexpr uint32_t pending = 0;    // a bit for each signal that came
constexpr uint32_t sleeps_on = 4;  // the address of the word on which the process sleeps, or 0
constexpr uint32_t process_id = 8;

// What the host sets in the word on which a process sleeps, to wake it for a signal.
constexpr uint32_t woken = 1u << 31;

class Word {
 public:
  Word(const engine::SharedMemory& memory, uint32_t address)
      : word_(reinterpret_cast<uint32_t*>(memory.data() + address)) {}
  uint32_t get() const { return __atomic_load_n(word_, __ATOMIC_SEQ_CST); }
  void set(uint32_t value) const { __atomic_store_n(word_, value, __ATOMIC_SEQ_CST); }
  void add_bits(uint32_t bits) const { __atomic_fetch_or(word_, bits, __ATOMIC_SEQ_CST); }

 private:
  uint32_t* word_;
};

}  // namespace kivo::cluster
