/*
 * Decides which grants are well formed and what each permits. validate() is for a grant about to
 * be stored; the other methods take it as it is.
 */
#include "api/oauth/grants.h"

#include "common/error.h"
#include "core/records/rules.h"

namespace kivo::oauth {

bool only_reads(Scope scope) {
  switch (scope) {
    case Scope::database_read:
    case Scope::logs_read:
    case Scope::project_read:
    case Scope::functions_read:
    case Scope::branches_read:
    case Scope::notebooks_read:
    case Scope::storage_read:
      return true;
    // A new scope counts as writing until it is listed above.
    default:
      return false;
  }
}

void Grant::validate() const {
  if (projects.empty() && organizations.empty() && !installation)
    throw Error("Select a project or organization");
  if (projects.size() > 256 || organizations.size() > 256 || scopes.empty())
    throw Error("Invalid access grant");
  // The set is sorted, so checking the smallest identifier covers the rest.
  if (!organizations.empty() && *organizations.begin() < 1) throw Error("Invalid organization ID");
  if (!organizations.empty() && (!projects.empty() || installation))
    throw Error("Organization grants cannot mix resource scopes");
  for (const std::string& project : projects) records::validate_id(project);
}

bool Grant::allows(Scope scope) const {
  // Starting and stopping projects implies creating them just for the whole installation; other
  // grants must name project_create itself.
  return scopes.contains(scope) ||
         (scope == Scope::project_create && installation && scopes.contains(Scope::project_lifecycle));
}

bool Grant::allows_organization(std::int64_t organization) const {
  return installation || organizations.contains(organization);
}

}  // namespace kivo::oauth
