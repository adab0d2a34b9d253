// What a function imports, brought once and kept beside it. The record of it names every file, so that a
// function never runs on others than those.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "common/json.h"

namespace kivo::functions {

inline constexpr size_t largest_index = 2 << 20;
inline constexpr const char* prepared_record = ".kivo-prepared.json";
inline constexpr const char* note_of_entry = "entry.json";  // by the tree, once the version held

struct PreparedFile {
  std::string path;  // below the function's folder
  std::uint64_t bytes = 0;
  std::string sha256;
};

// Refuses more and larger files than a function may have, and paths that lead elsewhere.
std::vector<PreparedFile> read_index(const Json& index);

// Of everything in the folder but what the record names and the tree's note, the record itself included:
// whoever knows it knows whether any byte of the function is another one.
std::string digest_of(const std::filesystem::path& folder);

// False for a function without a record, which has to be deployed again. Throws when anything differs from
// the record: "function_damaged" where a file does.
bool verify_prepared(const std::filesystem::path& folder);

}  // namespace kivo::functions
