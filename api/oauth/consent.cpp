/*
 * Shows a person what a parked authorization request would grant, then turns the answer into the
 * address the browser goes to next. Both steps find the request by its identifier and follow it to
 * the profile that holds the grant. An allowed request leaves a fresh credential and a short-lived
 * code in the database, a refused one neither. Everything runs within the caller's transaction, so
 * the code and the removal of the request take effect together or not at all.
 */
#include "api/oauth/consent.h"

#include <algorithm>

#include "api/oauth/credentials.h"
#include "api/oauth/tables.h"
#include "common/http/url.h"
#include "core/secrets/secrets.h"

namespace kivo::oauth {
namespace {

// Projects come first, then organizations in the registry's order. A grant for the whole
// installation that names no project gives an empty list.
std::vector<std::string> describe(const Grant& grant, projects::Manager& manager) {
  std::vector<std::string> targets;
  for (const std::string& project : grant.projects)
    targets.push_back("Project: " + manager.get(project).name + " (and its branches)");
  for (const auto& organization : manager.installation()->registry.organizations())
    if (grant.organizations.contains(organization.id))
      targets.push_back("Organization: " + organization.name + " (all current and future projects)");
  return targets;
}

// What the code is good for, and for a minute only.
std::string make_code(SQLite::Database& database, const Pending& pending, const Profile& profile) {
  Allowed allowed;
  // Allowed extends Pending, so this assignment through the base fills the inherited part and
  // leaves the credential for the next line.
  static_cast<Pending&>(allowed) = pending;
  // The credential lasts 900 seconds, longer than the code's 60. Its token is dropped here and
  // just the identifier kept, so whoever redeems the code needs a new token from renew().
  allowed.credential = issue(database, profile.label, profile.grant, unix_seconds() + 900).credential.id;
  const std::string code = secrets::random_secret();
  // The table gets the digest, while the code itself leaves in the redirect. A code made at second
  // 1000 is pruned from second 1060 on.
  sqlite::run(database, "INSERT INTO mcp_oauth_codes VALUES(?1,?2,?3)", digest(code),
              record::to_text(allowed), now() + 60);
  return code;
}

}  // namespace

void require_resources(const Grant& grant, projects::Manager& manager, const char* without_organization) {
  const auto organizations = manager.installation()->registry.organizations();
  for (const std::int64_t id : grant.organizations)
    if (std::ranges::none_of(organizations, [&](const auto& known) { return known.id == id; }))
      throw Error(without_organization);
  // The result is dropped: the lookup is made for the error it throws when the project is gone.
  for (const std::string& project : grant.projects) manager.get(project);
}

Question ask(SQLite::Database& database, projects::Manager& manager, const std::string& request) {
  prune(database);
  const auto pending = read_document<Pending>(database, "mcp_oauth_pending", request);
  const auto profile = read_document<Profile>(database, "mcp_oauth_profiles", pending.profile);
  return {pending.client.client_name, pending.redirect_uri, pending.resource, profile,
          describe(profile.grant, manager)};
}

std::string answer(SQLite::Database& database, projects::Manager& manager, const Origins& origins,
                   const std::string& request, bool allow) {
  prune(database);
  const auto pending = read_document<Pending>(database, "mcp_oauth_pending", request);
  // Unlike ask(), this checks the profile's origin too, so a changed origin stops a refusal as
  // well.
  const Profile profile = find_profile(database, pending.profile, origins);
  std::string redirect = pending.redirect_uri;
  // An address that has a query already is extended: "cb" becomes "cb?code=...", and "cb?x=1"
  // becomes "cb?x=1&code=...".
  const auto add = [&](const char* name, const std::string& value) {
    const bool first = redirect.find('?') == redirect.npos;
    redirect += (first ? "?" : "&") + std::string(name) + "=" + http::form_encode(value);
  };
  if (allow) {
    // Projects or organizations may have gone since the question was shown, so they are checked
    // again before a credential is issued.
    require_resources(profile.grant, manager, "Organization no longer exists");
    add("code", make_code(database, pending, profile));
  } else {
    add("error", "access_denied");
  }
  if (pending.state) add("state", *pending.state);
  // Tells the program which server answered, as describe_server() in the routes announces.
  add("iss", profile.origin);
  sqlite::run(database, "DELETE FROM mcp_oauth_pending WHERE id=?1", request);
  return redirect;
}

}  // namespace kivo::oauth
