// Who calls a tool, and how far that one may go at this very moment.
#pragma once

#include <optional>
#include <string>

#include "api/mcp/tools/services.h"
#include "api/oauth/credentials.h"

namespace kivo::mcp {

struct Caller {
  oauth::Credential credential;  // as it was when the request came
  bool read_only = false;        // however much the credential allows

  // Throws unless the credential still counts, and reaches the project (or the installation) with this scope.
  // Gives the credential as it is now.
  Task<oauth::Credential> authorize(const Services& services, std::optional<std::string> project,
                                    oauth::Scope scope) const;
};

// Throws unless the grant reaches the project: by itself, by its organization, or because it is a branch of
// one that it reaches. Gives the project that the grant names.
std::string reached_project(const Services& services, const oauth::Grant& grant, const std::string& project);

// Whether a list may show the project.
bool reaches(const Services& services, const oauth::Grant& grant, const std::string& project);

}  // namespace kivo::mcp
