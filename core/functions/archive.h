// The archive that the add-on comes in, and what is made of it: the files as `deno/`, a list of them with
// their digests, and a note that all of it was checked.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>

#include "common/record.h"

namespace kivo::functions {

// The one archive that this build takes, as the build describes it.
struct ArchiveDescription {
  std::uint64_t size = 0;
  std::string sha256;
  std::string source;     // a file beside the description, or an address: "https://…"
  std::string processor;  // as Deno calls it: "x86_64"
  std::string version;    // of Deno

  std::string artifact() const { return "deno-" + sha256.substr(0, 16); }  // what the add-on is called
};
BOOST_DESCRIBE_STRUCT(ArchiveDescription, (), (size, sha256, source, processor, version))

inline constexpr std::uint64_t most_expanded = 75'000'000;
inline constexpr size_t most_entries = 20'000;

// Unpacks the archive into `folder`, which is new, and checks all that can be checked without running it.
// `pause` is called between any two steps, and may throw.
void unpack(const std::filesystem::path& archive, const ArchiveDescription& expected,
            const std::filesystem::path& folder, const std::function<void()>& pause);

// Throws unless every file is as it was unpacked.
void verify_unpacked(const std::filesystem::path& folder);

// Whether the folder holds the add-on of this archive. Reads hardly anything.
bool is_unpacked(const std::filesystem::path& folder, const ArchiveDescription& expected);

}  // namespace kivo::functions
