// What people deploy: a function's name, its files, and how to begin with them.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "common/json.h"

namespace kivo::functions {

// Each throws with a sentence for the user.
void validate_name(std::string_view name);
void validate_path(std::string_view path);  // of a file

struct Source {
  std::string name;
  std::string entrypoint;                 // the file that begins
  Json files;                             // [{"name":PATH,"content":TEXT}]
  std::optional<std::string> import_map;  // the file that is one
  bool verify_jwt = true;                 // callers need a valid token
};

// Reads {"name":…,"entrypoint_path":…,"files":[…]}, perhaps with "import_map_path" and "verify_jwt". What a
// function's record has besides is passed over, anything else refused.
Source read_source(Json upload);

// The import map with what leads into the uploaded files written as seen from the folder above them.
// `path` is its own file's.
Json rewritten_import_map(Json map, const std::string& path);

// Writes the files into the folder of a new version (tree.h), with the import map in its place.
void lay_out(const Source& source, const std::filesystem::path& version);

}  // namespace kivo::functions
