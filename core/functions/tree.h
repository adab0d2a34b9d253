// A project's functions, as they lie in its folder: each version in one of its own, which never changes once
// it is there, and a manifest that names the current ones. In a version, user/ holds what people wrote,
// .kivo-deps/ the packages that it imports, and the rest is ours.
//
// A change writes down first what was before (begin), and takes that note away when it holds (commit).
// Whatever ends it in between, recover() finds the note and has everything as it was. Each version that held
// also has its own line of the manifest beside it, so that nothing hangs on a single file.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "common/desktop_protocol.h"
#include "common/json.h"

namespace kivo::functions {

struct Settings {
  bool enabled = false;
  std::uint64_t revision = 0;              // counts the changes
  std::optional<std::string> artifact_id;  // of the add-on for which they were switched on

  static constexpr record::Rules rules = {.unknown = record::Unknown::ignored};
};
BOOST_DESCRIBE_STRUCT(Settings, (), (enabled, revision, artifact_id))

// What a runtime is to serve, and the gateway to let through.
struct Served {
  std::vector<desktop::Function> functions;
  std::map<std::string, std::uint64_t> versions;  // by function
  std::map<std::string, bool> wants_token;
  std::map<std::string, std::string> troubles;               // why others of them can't run
  std::optional<std::map<std::string, std::string>> probes;  // while a deployment is being tried
};

inline constexpr size_t most_functions = 32;  // of a project

class Tree {
 public:
  explicit Tree(std::filesystem::path project_directory);

  const std::filesystem::path& folder() const { return folder_; }
  std::filesystem::path version(const std::string& generation) const { return folder_ / generation; }

  // By function: its record with its version's folder ("generation"), the digest of that, and the token of
  // its probe. The first tells what is being tried, too; the second only what holds.
  Json manifest() const;
  Json settled_manifest() const;

  // For people and programs, without these three. "status" is REDEPLOY_REQUIRED where nothing was prepared,
  // and where a deployment was cut off that can't be undone as usual.
  Json list() const;

  // The same for one, and the file with its sources, which a clerk can unpack (core/projects/functions.h).
  // Nothing where there is no such function.
  struct Stored {
    Json record;
    std::filesystem::path sources;
  };
  std::optional<Stored> find(const std::string& name) const;

  Settings settings() const;  // those of a project that never had functions are off

  Served served() const;

  enum class Part { functions, settings };
  void begin(Part part, const Json& next);  // notes what was, then writes what comes
  void commit(Part part);

  // Undoes what was begun and not committed, sets damaged files aside, and removes versions that nobody
  // needs. Does nothing the second time. Needs no room on the disk.
  void recover() const;

 private:
  Json noted_manifest() const;  // what the versions' own folders know of it
  void return_to_held() const;  // where it isn't known any more what was before a deployment

  std::filesystem::path folder_;
};

}  // namespace kivo::functions
