// The recent log lines of all projects, as they lie in a file: the application writes them
// (core/installation/logs.h), and clerks read them.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace kivo::log_store {

extern const char* const schema;

// The newest 10,000 entries of a project between two times (microseconds since 1970, both included), newest
// first, each a JSON text. None where there is no file.
std::vector<std::string> read(const std::filesystem::path& file, const std::string& project,
                              std::int64_t from, std::int64_t to,
                              const std::optional<std::string>& service = {});

}  // namespace kivo::log_store
