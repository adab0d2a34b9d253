// What branches need of projects: their histories, whether two have the same schema, and changes that hold
// whole or not at all.
#pragma once

#include "api/mcp/tools/branch_history.h"
#include "api/mcp/tools/services.h"
#include "common/async/permits.h"
#include "common/clerk_protocol.h"

namespace kivo::mcp {

class BranchProjects {
 public:
  explicit BranchProjects(const Services& services) : services_(services) {}

  Task<Json> history(std::string project) const;
  Task<std::string> fingerprint(std::string project) const;  // of all that its own schemas hold

  // What only one of the two has, or has otherwise, for people: "relation public.films, …".
  Task<std::string> differences(std::string one, std::string other) const;

  // Repeats migrations in a project, together with their records. With an expectation, it refuses a project
  // that has changed meanwhile.
  struct Expected {
    Json history;
    std::string fingerprint;
  };
  Task<> apply(std::string project, Json migrations, std::optional<Expected> expected = {}) const;

  // A temporary project beside the parent, whose database has this history.
  Task<std::string> create(std::string parent, std::string name, Json history) const;
  Task<> remove(std::string project) const;

  Task<Json> functions(std::string project) const;  // their versions, by name

  // Takes functions over, as long as both sides are as the caller saw them.
  struct Copy {
    std::string from, to;
    std::optional<std::vector<std::string>> names = {};  // none: all
    Json from_versions, to_versions;
  };
  Task<> copy_functions(Copy copy) const;

  // Starts the project anew, with or without its functions: few of all projects' run at a time.
  Task<> restart(std::string project, bool with_functions) const;

 private:
  Task<clerk::Database> database(std::string project) const;  // of one that runs
  const Services& services_;
  mutable Permits::Permit room_;  // for long histories, which the caller keeps while he works on them
};

}  // namespace kivo::mcp
