// Notebooks that assistants keep in a project: lists of texts and queries, in `studio/mcp-notebooks.json` of
// its folder.
#pragma once

#include <filesystem>
#include <string>

#include "common/json.h"
#include "common/mutex.h"

namespace kivo::mcp {

// Each call waits for the disk: make them on the blocking pool. A call that throws changed nothing.
class Notebooks {
 public:
  // Without their contents, by identifier.
  Json list(const std::filesystem::path& project);

  Json get(const std::filesystem::path& project, const std::string& id);
  Json create(const std::filesystem::path& project, const std::string& name, const Json& description,
              Json cells);
  Json remove(const std::filesystem::path& project, const std::string& id);  // gives what it removed

 private:
  Mutex mutex_;
};

}  // namespace kivo::mcp
