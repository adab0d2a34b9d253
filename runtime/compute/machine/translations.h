// The emulator turns code of its machine that runs often into small WebAssembly modules. Two threads compile
// them while the machine goes on. For this room.
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <optional>
#include <set>
#include <vector>

#include "common/mutex.h"
#include "common/thread.h"
#include "runtime/engine/engine.h"

namespace kivo::compute {

using Clock = std::chrono::steady_clock;

// A module under the number by which the emulator will call it.
struct Translation {
  std::optional<engine::Module> module;  // none if it can't be compiled
  std::uint32_t slot = 0;
  size_t size = 0;  // as it came, in bytes
  Clock::duration took{};
};

class Translator {
 public:
  Translator();   // throws an Error when no thread can be started
  ~Translator();  // drops what waits

  // From the machine's thread, whose store compiles what the threads have no room for. A slot that is being
  // worked on already is left alone.
  void submit(engine::Store& store, std::uint32_t slot, std::vector<std::uint8_t> bytes);

  // What is ready, in the order in which it became so.
  std::vector<Translation> take();
  std::vector<Translation> take_all();  // waits for the rest

  std::uint64_t compiled_by_the_machine() const { return inline_; }

 private:
  struct Job {
    std::uint32_t slot;
    std::vector<std::uint8_t> bytes;
  };
  void stop();
  void work();
  std::vector<Translation> take_locked() REQUIRES(mutex_);

  Mutex mutex_;
  ConditionVariable wanted_, done_;
  std::deque<Job> queue_ GUARDED_BY(mutex_);
  std::vector<Translation> ready_ GUARDED_BY(mutex_);
  std::set<std::uint32_t> pending_ GUARDED_BY(mutex_);
  int working_ GUARDED_BY(mutex_) = 0;
  bool stopping_ GUARDED_BY(mutex_) = false;
  std::atomic<std::uint64_t> inline_ = 0;
  std::array<Thread, 2> threads_;
};

}  // namespace kivo::compute
