// A sleeping machine as a file. For this room.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "runtime/compute/machine/hooks.h"

namespace kivo::compute {

// A machine takes back only what one like it has saved.
struct Identity {
  std::string guest;
  std::uint32_t memory_mb = 0, cpus = 1, flags = 7;
  std::string files;  // digest of their description

  bool operator==(const Identity&) const = default;
};

struct SnapshotHeader {
  Identity identity;
  std::uint64_t saved_at_ms = 0;  // since the Unix epoch
};

std::string to_text(const SnapshotHeader& header);
SnapshotHeader read_snapshot_header(const std::string& text);  // throws an Error

// Replaces the file, or leaves it as it was: when the save fails, which throws an Error, and when the machine
// isn't to sleep any more, which returns nothing.
std::optional<Saved> save_snapshot(const std::filesystem::path& path, const Identity& identity,
                                   const Emulator& emulator, const Control& control);

// Fills a new machine that hasn't booted. Throws an Error, after which that machine is of no use.
SnapshotHeader restore_snapshot(const std::filesystem::path& path, const Identity& identity,
                                const Emulator& emulator);

}  // namespace kivo::compute
