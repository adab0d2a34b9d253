// Which projects are branches of which others.
#pragma once

#include <filesystem>
#include <mutex>
#include <optional>
#include <string>

#include "common/sqlite.h"

namespace kivo::mcp {

class Branches {
 public:
  // Keeps `mcp-branches.sqlite` in the folder.
  explicit Branches(const std::filesystem::path& folder);

  // The project that this one was branched from; none for one that stands by itself.
  std::optional<std::string> parent(const std::string& project);

 private:
  std::mutex mutex_;
  SQLite::Database database_;
};

}  // namespace kivo::mcp
