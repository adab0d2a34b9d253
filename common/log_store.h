// The recent log lines of all projects, as they lie in a file: the application writes them
// (core/installation/logs.h), and clerks read them.
#pragma once

#include <SQLiteCpp/Database.h>

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace kivo::log_store {

extern const char* const schema;

// Gives a project's entries between two times (microseconds since 1970, both included), newest first, each a
// JSON text, until `take` wants no more. None where there is no file.
void visit(const std::filesystem::path& file, const std::string& project, std::int64_t from, std::int64_t to,
           const std::optional<std::string>& service, const std::function<bool(std::string)>& take);

// The newest 10,000 of them.
std::vector<std::string> read(const std::filesystem::path& file, const std::string& project,
                              std::int64_t from, std::int64_t to,
                              const std::optional<std::string>& service = {});

// The same as rows, in a new table `logs` of another database, which has to be open with OPEN_URI.
void copy(const std::filesystem::path& file, const std::string& project, std::int64_t from, std::int64_t to,
          SQLite::Database& database);

}  // namespace kivo::log_store
