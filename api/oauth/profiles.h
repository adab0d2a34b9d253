// What a person allowed an assistant's connection before it began.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "api/oauth/authorization.h"
#include "api/oauth/grants.h"

namespace kivo::oauth {

struct Profile {
  std::string label;
  Grant grant;
  std::set<std::string> features;  // groups of tools
  std::uint64_t created_at = 0;
  std::string origin;  // under which the connection is reached
};
BOOST_DESCRIBE_STRUCT(Profile, (), (label, grant, features, created_at, origin))

// The groups that tools come in.
extern const std::set<std::string> feature_groups;

// Throws for a grant, a name or a group that can't be.
void validate(const Profile& profile);

// Gives its identifier. The connection's address is the origin, "/mcp/" and that.
std::string add_profile(SQLite::Database& database, Profile profile);
std::string address(const std::string& origin, const std::string& profile);

// Forgets the profile, unless a program has used it already, and what waits for an answer about it.
void cancel_profile(SQLite::Database& database, const std::string& id);

// Throws where it is unknown, or its origin has changed since.
Profile find_profile(SQLite::Database& database, const std::string& id, const Origins& origins);

struct Binding {
  std::string id;
  Profile profile;
};

// The profile whose connection has exactly this address.
Binding profile_at(SQLite::Database& database, const std::string& resource, const Origins& origins);

// The profile that a credential is bound to; none for one that a person made by hand.
std::optional<Binding> binding(SQLite::Database& database, const std::string& credential,
                               const Origins& origins);

}  // namespace kivo::oauth
