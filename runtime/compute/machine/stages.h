// How far a machine's start has come, with figures that tell what it took. For this room.
#pragma once

#include <cstdio>
#include <filesystem>
#include <memory>
#include <vector>

#include "runtime/compute/machine/hooks.h"

namespace kivo::compute {

enum class Stage : std::uint8_t {
  start,
  instantiated,
  kernel_prepared,
  first_console,
  init_initramfs,
  kivo_init,
  kivo_exec,
  ready,
};

// Time that the host spends for the machine.
struct HostTimes {
  Clock::duration idle{}, reading_blobs{}, providing_blobs{};
};

class Stages {
 public:
  // A trace has a row for each slice. A restored machine has only the first stage and the last.
  Stages(Hooks& hooks, bool restored, const std::filesystem::path& trace);

  void mark(Stage stage);  // to be reported soon, if it is the first time
  void report_marked(const Emulator* emulator);
  void report(Stage stage, const Emulator* emulator);  // null: there is none yet
  void trace(const Emulator& emulator);
  void flush();

  Clock::time_point start() const { return start_; }
  bool traced() const { return trace_ != nullptr; }

  HostTimes times;

 private:
  bool reach(Stage stage);
  std::string statistics(Stage stage, const Emulator* emulator) const;

  Hooks& hooks_;
  const bool restored_;
  const Clock::time_point start_ = Clock::now();
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> trace_;
  Stage current_ = Stage::start;
  unsigned reached_ = 0;
  std::vector<Stage> marked_;
  std::uint64_t instructions_ = 0, translated_instructions_ = 0;  // at the last row
};

}  // namespace kivo::compute
