// What a backup can be and hold at most. Whoever checks it goes by this, and so does what people are told.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace kivo::backups {

inline constexpr std::uint64_t largest_archive = 10ull << 30;   // the file, also where it is uploaded
inline constexpr std::uint64_t largest_content = 100ull << 30;  // all that is in it
inline constexpr std::size_t most_entries = 1'000'000, most_headers = 2'000'000, deepest_path = 64,
                             longest_path = 4095, longest_link = 4096, largest_manifest = 64 * 1024;

// "10 GiB"
inline std::string size_text(std::uint64_t bytes) { return std::to_string(bytes >> 30) + " GiB"; }

}  // namespace kivo::backups
