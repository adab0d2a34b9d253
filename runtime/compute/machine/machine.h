// An emulated machine from its first instruction to its end. For this room.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "common/fd.h"
#include "runtime/compute/machine/hooks.h"
#include "runtime/compute/machine/network.h"

namespace kivo::compute {

struct MachinePlan {
  std::filesystem::path layer;
  std::vector<Outbound> ways;
  std::string guest_id;  // one line
  std::optional<std::filesystem::path> restore_from, snapshot_to;
  std::filesystem::path trace;  // empty: none is written
  std::string kernel_arguments;
  std::optional<std::chrono::nanoseconds> ready_time;  // for the app to accept connections
  std::uint32_t memory_mb = 256;
  std::uint32_t rotation_limit = 128;
  std::uint32_t file_cache_when_ready = 0, file_cache_at_boot = 32;
  std::uint16_t port = app_port;
};

enum class EndReason : std::uint8_t { stopped, deadline, guest_ended, snapshotted, suspended };

struct Outcome {
  EndReason reason = EndReason::stopped;
  bool stayed_busy = false;  // when it was to sleep
  std::int32_t last_status = 0;
  std::optional<std::string> first_trap;
  std::uint64_t traps = 0, rotations = 0, translation_failures = 0;
  MachineNetwork::Counts connections;
};

// On the calling thread, which needs a stack of 256 MiB. Throws an Error, or a Panic.
Outcome run_machine(const engine::Module& emulator, Fd listener, const MachinePlan& plan, Control& control,
                    Hooks& hooks);

// On a thread of its own; a Panic becomes an Error.
Outcome run_on_machine_thread(const engine::Module& emulator, Fd listener, const MachinePlan& plan,
                              Control& control, Hooks& hooks);

// What the kernel is told when it boots.
std::string kernel_command_line(const std::string& arguments);

}  // namespace kivo::compute
