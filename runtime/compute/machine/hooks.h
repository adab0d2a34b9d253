// What a machine tells those who started it, while it runs. For this room.
#pragma once

#include <atomic>
#include <cstdint>
#include <ctime>
#include <string>

#include "runtime/compute/machine/emulator.h"

namespace kivo::compute {

// How another thread and the machine's reach each other.
struct Control {
  enum State : std::uint8_t { running = 0, to_sleep = 1, requested = 2 };  // requested: while it was to sleep
  std::atomic<bool> stop = false;
  std::atomic<std::uint8_t> state = running;
  std::atomic<std::clock_t> slice_began = 0;  // in the process's computing time; 0 between two slices

  bool wants_sleep() const { return state == to_sleep; }
};

// What a save made.
struct Saved {
  std::uint64_t raw_bytes = 0, file_bytes = 0;
  Clock::duration took{};
};

// All are called on the machine's thread.
class Hooks {
 public:
  virtual ~Hooks() = default;
  virtual void on_console(const std::string& line, bool trap) = 0;
  virtual void on_ready() = 0;
  virtual void before_save() {}
  virtual void on_saved(const Saved& saved) = 0;
  virtual void on_save_failed(const std::string& message) = 0;
  virtual void on_request_during_sleep() = 0;
  virtual void on_stage(const std::string& statistics) = 0;
};

}  // namespace kivo::compute
