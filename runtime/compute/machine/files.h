// Files that the emulated machine asks for. For this room.
#pragma once

#include <filesystem>
#include <string>

#include "runtime/compute/machine/emulator.h"
#include "runtime/compute/machine/stages.h"

namespace kivo::compute {

// Answers a request for a blob, if only with the news that there is none. Throws an Error when the emulator
// refuses what it gets.
void provide_blob(const Emulator& emulator, const std::filesystem::path& blobs, const std::string& name,
                  HostTimes& times);

// How many bytes a blob has once it is unpacked, at most; none when that can't be told.
std::optional<std::uint64_t> unpacked_size(std::string_view stored);

}  // namespace kivo::compute
