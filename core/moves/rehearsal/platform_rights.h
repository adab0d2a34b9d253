// Rights on the platform's own tables that a project has given or taken since it was made: the columns of
// auth.users that people may read, for instance.
#pragma once

#include <string>
#include <vector>

#include "core/moves/inspection/reader.h"

namespace kivo::moves {

struct PlatformRights {
  std::vector<std::string> given, taken;  // as GRANT statements
  std::vector<std::string> refused;       // what the destination doesn't let its owner change, for people

  std::vector<std::string> statements() const;
  Task<bool> hold(const Reader& destination) const;
};

// `untouched` is a new project.
Task<PlatformRights> find_platform_rights(const Reader& source, const Reader& untouched,
                                          const Reader& destination);

}  // namespace kivo::moves
