// The tokens by which assistants prove who they are. A token is shown once, to whoever gets it: only its
// digest is kept.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "api/oauth/grants.h"
#include "api/oauth/store.h"

namespace kivo::oauth {

struct Credential {
  std::string id;
  std::string label;
  Grant grant;
  std::uint64_t created_at = 0;  // this and all that follow in seconds since 1970
  std::uint64_t expires_at = 0;
  bool revoked = false;
  std::optional<std::uint64_t> last_used_at;        // to the minute
  std::optional<std::uint64_t> verified_at;         // its first success
  std::optional<std::uint64_t> last_successful_at;  // its latest one

  static constexpr record::Rules rules = {.unknown = record::Unknown::ignored};
};
BOOST_DESCRIBE_STRUCT(Credential, (),
                      (id, label, grant, created_at, expires_at, revoked, last_used_at, verified_at,
                       last_successful_at))

struct Issued {
  Credential credential;
  std::string token;
};

// SHA-256 in Base64: the form in which tokens, codes and refresh tokens are kept.
std::string digest(std::string_view token);

// Throws unless the text, as it stands, names something for people: at most 128 bytes, and more than white
// space.
void validate_label(std::string_view label, const char* refusal);

// For 90 days at most.
Issued issue(SQLite::Database& database, const std::string& label, const Grant& grant,
             std::uint64_t expires_at);

// Gives the credential a new token for so many seconds; the one before no longer counts.
std::string renew(SQLite::Database& database, Credential credential, std::uint64_t seconds);

Credential find_credential(SQLite::Database& database, const std::string& id);
std::vector<Credential> list_credentials(SQLite::Database& database);  // by identifier
void rename(SQLite::Database& database, const std::string& id, std::string_view label);
void revoke(SQLite::Database& database, const std::string& id);  // for good

// Notes that the credential was of use just now.
void record_success(SQLite::Database& database, const std::string& id);

// Whose token it is. Throws where it is nobody's, expired or revoked, and tells nobody why it isn't known.
Credential authenticate(SQLite::Database& database, std::string_view token);

// The credential as it is now, for who has proven himself before: his token may have been renewed since.
// Throws where it is expired or revoked.
Credential find_valid(SQLite::Database& database, const std::string& id);

// Throw where the grant doesn't go that far. Without a project it has to reach the whole installation.
void require(const Credential& credential, Scope scope, bool read_only);
void require_project(const Credential& credential, const std::optional<std::string>& project);

}  // namespace kivo::oauth
