/*
 * Keeps the profiles that connections are made from and finds them again by identifier, by address
 * or by credential. The address ends in the profile's identifier, so profile_at() can read it
 * back, and binding() goes from a credential through its session's address to the same check. Each
 * lookup ends in find_profile(), which refuses a profile whose origin is no longer among the known
 * ones.
 */
#include "api/oauth/profiles.h"

#include "api/oauth/credentials.h"
#include "api/oauth/tables.h"
#include "common/failures.h"
#include "core/records/rules.h"

namespace kivo::oauth {

const std::set<std::string> feature_groups = {"account", "branching", "database",  "debugging", "development",
                                              "docs",    "feedback",  "functions", "notebooks", "storage"};

std::string address(const std::string& origin, const std::string& profile) {
  return origin + "/mcp/" + profile;
}

void validate(const Profile& profile) {
  profile.grant.validate();
  validate_label(profile.label, "Invalid connection name");
  for (const std::string& feature : profile.features)
    if (!feature_groups.contains(feature)) throw Error("Unknown feature group");
}

std::string add_profile(SQLite::Database& database, Profile profile) {
  validate(profile);
  // Pruning first keeps stale profiles from taking up the room that is counted next.
  prune(database);
  require_room(database, "mcp_oauth_profiles");
  const std::string id = records::new_id();
  // Replaces whatever the caller set, since prune() measures a profile's age from this time.
  profile.created_at = unix_seconds();
  sqlite::run(database, "INSERT INTO mcp_oauth_profiles VALUES(?1,?2)", id, record::to_text(profile));
  return id;
}

void cancel_profile(SQLite::Database& database, const std::string& id) {
  // A session or an open code keeps the profile, but waiting requests for it are deleted in either
  // case.
  sqlite::run(database, R"(DELETE FROM mcp_oauth_profiles
      WHERE id=?1 AND NOT EXISTS(SELECT 1 FROM mcp_oauth_sessions WHERE profile=?1)
        AND NOT EXISTS(SELECT 1 FROM mcp_oauth_codes WHERE json_extract(document,'$.profile')=?1))",
              id);
  sqlite::run(database, "DELETE FROM mcp_oauth_pending WHERE json_extract(document,'$.profile')=?1", id);
}

Profile find_profile(SQLite::Database& database, const std::string& id, const Origins& origins) {
  Profile profile = read_document<Profile>(database, "mcp_oauth_profiles", id);
  if (!origins.contains(profile.origin)) throw named_error("endpoint_changed", "; reconnect your agent");
  return profile;
}

Binding profile_at(SQLite::Database& database, const std::string& resource, const Origins& origins) {
  // Without a slash, rfind gives npos, and npos + 1 wraps to 0: the whole text is then taken as
  // the identifier and has to pass the check below.
  const std::string id = resource.substr(resource.rfind('/') + 1);
  records::validate_id(id);
  Profile profile = find_profile(database, id, origins);
  // The identifier alone isn't enough: the address is built anew and compared whole, so the same
  // identifier behind another origin or path is refused.
  if (resource != address(profile.origin, id)) throw Error("Invalid resource audience");
  return {id, std::move(profile)};
}

std::optional<Binding> binding(SQLite::Database& database, const std::string& credential,
                               const Origins& origins) {
  const auto resource =
      sqlite::find(database, "SELECT resource FROM mcp_oauth_sessions WHERE credential=?1", credential);
  if (!resource) return std::nullopt;
  return profile_at(database, *resource, origins);
}

}  // namespace kivo::oauth
