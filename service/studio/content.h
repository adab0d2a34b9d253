// A project's saved SQL: snippets in folders, all in one file of the project's own folder.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "common/json.h"

namespace kivo::studio {

struct ContentRequest {
  std::string method;
  std::vector<std::string> path;             // below "content": {"folders", ID}
  std::map<std::string, std::string> query;  // decoded
  Json body = Json::object();
};

struct ContentAnswer {
  int status = 200;
  Json value;  // {"error":MESSAGE} unless the status is 200 or 201
};

// Reads or changes `content.json` in the folder. Either a change is on the disk when this returns, or the
// file is as it was. One call at a time for each folder; it waits for the disk.
ContentAnswer serve_content(const std::filesystem::path& folder, std::uint64_t project_number,
                            const ContentRequest& request);

// All of it, for taking it along: {"snippets":[…],"folders":[…]}. Throws "Invalid Studio content store".
Json export_content(const std::filesystem::path& folder);

}  // namespace kivo::studio
