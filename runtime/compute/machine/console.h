// The machine's serial console: lines, and what some of them mean. For this room.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "runtime/compute/machine/stages.h"

namespace kivo::compute {

class Console {
 public:
  Console(Hooks& hooks, Stages& stages, bool restored)
      : hooks_(hooks), stages_(stages), app_runs_(restored) {}

  void read(std::string_view bytes);
  void finish();  // a last line without its end

  bool app_runs() const { return app_runs_; }  // the machine has come so far that it starts the app
  const std::optional<std::string>& first_trap() const { return first_trap_; }
  std::uint64_t traps() const { return traps_; }

 private:
  std::string end_line(bool& trap);

  Hooks& hooks_;
  Stages& stages_;
  std::string line_;
  bool app_runs_;
  std::uint64_t traps_ = 0;
  std::optional<std::string> first_trap_;
};

}  // namespace kivo::compute
