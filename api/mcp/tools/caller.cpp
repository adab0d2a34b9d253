/*
 * Checks a caller's credential afresh and finds whether its grant reaches a project. authorize()
 * reads the credential again by its id, so what changed since the request came counts, and then
 * checks first the scope and then the project. A grant for organizations or the installation is
 * judged by the project's own organization; any other is followed from branch to parent until a
 * project that it names.
 */
#include "api/mcp/tools/caller.h"

#include "common/async/blocking.h"
#include "common/error.h"

namespace kivo::mcp {

using oauth::Credential, oauth::Grant;

std::string reached_project(const Services& services, const Grant& grant, const std::string& project) {
  projects::Manager& manager = *services.manager;
  if (!grant.organizations.empty() || grant.installation) {
    if (!grant.allows_organization(manager.get(project).organization_id))
      throw Error("Project is outside the agent organization grant");
    return project;
  }
  constexpr int most_examined = 16;
  std::string next = project;
  // The project itself is the first one examined, so a branch may lie at most 15 steps below the
  // one that the grant names.
  for (int examined = 0; examined < most_examined; ++examined) {
    manager.get(next);
    if (grant.projects.contains(next)) return next;
    const auto parent = services.branches.parent(next);
    if (!parent) throw Error("Project is outside the agent grant");
    next = *parent;
  }
  throw Error("Branch ancestry exceeds limit");
}

bool reaches(const Services& services, const Grant& grant, const std::string& project) {
  try {
    reached_project(services, grant, project);
    return true;
  } catch (const Error&) {
    return false;
  }
}

Task<Credential> Caller::authorize(const Services& services, std::optional<std::string> project,
                                   oauth::Scope scope) const {
  const auto organizations = co_await services.manager->organizations_lock().read();
  co_return co_await blocking([&] {
    const Credential now = services.credentials.transaction(
        [&](auto& database) { return oauth::find_valid(database, credential.id); });
    oauth::require(now, scope, read_only);
    // From here on this is the project that the grant names: for a branch b under a grant for its
    // parent a, require_project() is asked about a.
    if (project) project = reached_project(services, now.grant, *project);
    if (now.grant.organizations.empty()) oauth::require_project(now, project);
    return now;
  });
}

}  // namespace kivo::mcp
