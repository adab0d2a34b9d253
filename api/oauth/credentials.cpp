/*
 * Issues, renews, revokes and checks the tokens of assistants. A token carries its credential's
 * identifier in the clear, which finds the row, and a random part, which is proven by comparing
 * digests of the whole token. The rest of a credential is one JSON document in that row: some
 * functions rewrite it whole from a copy they were given or have read, others change single fields
 * in SQL. A request goes through authenticate() first, and the credential it returns is then held
 * against an operation by require() and require_project().
 */
#include "api/oauth/credentials.h"

#include "common/clock.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/utf8.h"
#include "core/records/rules.h"
#include "core/secrets/secrets.h"

namespace kivo::oauth {
namespace {

// 90 days of 86,400 seconds each.
constexpr std::uint64_t ninety_days = 7'776'000;
// Counts rows, and revoked or expired credentials keep theirs, so they use up room too.
constexpr int most_credentials = 1024;
constexpr std::string_view prefix = "kvt_";

std::int64_t now() { return std::int64_t(unix_seconds()); }

// Gives "kvt_", the identifier, a dot and the secret. named_by() takes this apart again, so the
// two must change together.
std::string new_token(const std::string& id) {
  return std::string(prefix) + id + "." + secrets::random_secret();
}

// The credential that a token names, whether it is its token or not.
std::string named_by(std::string_view token) {
  // The prefix has no dot, so once it matches, the first dot is at index 4 or later and the length
  // below can't wrap around. For "kvt_abc.xyz" the identifier is the 3 characters from index 4,
  // "abc", which still has to pass is_id().
  const size_t dot = token.find('.');
  if (token.size() > 256 || !token.starts_with(prefix) || dot == token.npos) return "";
  const std::string_view id = token.substr(prefix.size(), dot - prefix.size());
  return records::is_id(id) ? std::string(id) : "";
}

}  // namespace

// No salt goes in: equal input gives an equal digest, so a digest can serve as a table's key.
std::string digest(std::string_view token) { return crypto::to_base64(crypto::sha256(token)); }

// Blankness is judged on the trimmed text, but length and control characters on the text as given.
// A caller that wants outer white space forgiven trims first, as rename() does.
void validate_label(std::string_view label, const char* refusal) {
  if (trim(label).empty() || label.size() > 128 || records::has_control_characters(label))
    throw Error(refusal);
}

Issued issue(SQLite::Database& database, const std::string& label, const Grant& grant,
             std::uint64_t expires_at) {
  grant.validate();
  validate_label(label, "Invalid credential label");
  const std::uint64_t time = unix_seconds();
  // The present second is refused, and exactly 90 days from now is still accepted.
  if (expires_at <= time || expires_at > time + ninety_days)
    throw Error("Credential expiry must be within 90 days");
  if (database.execAndGet("SELECT count(*) FROM credentials").getInt() >= most_credentials)
    throw Error("Credential history is full");

  Issued issued;
  // `revoked` isn't listed and so keeps its default, false.
  issued.credential = {.id = records::new_id(),
                       .label = label,
                       .grant = grant,
                       .created_at = time,
                       .expires_at = expires_at,
                       .last_used_at = {},
                       .verified_at = {},
                       .last_successful_at = {}};
  // The identifier is part of the token, so it has to exist before the token and its digest are
  // made.
  issued.token = new_token(issued.credential.id);
  sqlite::run(database, "INSERT INTO credentials VALUES (?1,?2,?3)", issued.credential.id,
              digest(issued.token), record::to_text(issued.credential));
  return issued;
}

// Works on its own copy and writes the whole document back. The copy must have been read in the
// same transaction, or a change made in between, such as a revocation, would be overwritten. The
// identifier stays, so rows that refer to the credential still hold; the old token fails because
// its digest is replaced.
std::string renew(SQLite::Database& database, Credential credential, std::uint64_t seconds) {
  const std::string token = new_token(credential.id);
  credential.expires_at = unix_seconds() + seconds;
  sqlite::run(database, "UPDATE credentials SET digest=?2,document=?3 WHERE id=?1", credential.id,
              digest(token), record::to_text(credential));
  return token;
}

Credential find_credential(SQLite::Database& database, const std::string& id) {
  const auto document = sqlite::find(database, "SELECT document FROM credentials WHERE id=?1", id);
  if (!document) throw Error("Credential not found");
  return record::from_text<Credential>(*document);
}

std::vector<Credential> list_credentials(SQLite::Database& database) {
  SQLite::Statement query(database, "SELECT document FROM credentials ORDER BY id");
  std::vector<Credential> credentials;
  while (query.executeStep())
    credentials.push_back(record::from_text<Credential>(query.getColumn(0).getString()));
  return credentials;
}

void rename(SQLite::Database& database, const std::string& id, std::string_view label) {
  const std::string trimmed(trim(label));
  validate_label(trimmed, "Invalid credential label");
  // Changes the label inside the stored document and leaves the other fields alone. No changed row
  // means that the identifier is unknown.
  if (sqlite::run(database, "UPDATE credentials SET document=json_set(document,'$.label',?2) WHERE id=?1", id,
                  trimmed) == 0)
    throw Error("Credential not found");
}

void revoke(SQLite::Database& database, const std::string& id) {
  // SQLite has no boolean type: without json() the document would get the text "true" instead of a
  // JSON boolean. Revoking twice is no error, since the row still matches.
  if (sqlite::run(database,
                  "UPDATE credentials SET document=json_set(document,'$.revoked',json('true')) WHERE id=?1",
                  id) == 0)
    throw Error("Credential not found");
}

// Many successes within a second are written as one.
void record_success(SQLite::Database& database, const std::string& id) {
  // coalesce keeps the time of the first success. IS NOT counts a missing last success as
  // different, where an ordinary comparison with NULL would skip the very first write.
  // json_extract gives a JSON false as 0, so a revoked credential is left as it is, and so is an
  // expired one.
  sqlite::run(database, R"(UPDATE credentials SET document=json_set(document,
        '$.verifiedAt',coalesce(json_extract(document,'$.verifiedAt'),?2),'$.lastSuccessfulAt',?2)
      WHERE id=?1 AND json_extract(document,'$.revoked')=0 AND json_extract(document,'$.expiresAt')>?2
        AND json_extract(document,'$.lastSuccessfulAt') IS NOT ?2)",
              id, now());
}

Credential find_valid(SQLite::Database& database, const std::string& id) {
  Credential credential = find_credential(database, id);
  // The expiry second itself is too late: a credential that expires at 1000 is refused from 1000
  // on.
  if (credential.revoked || credential.expires_at <= unix_seconds())
    throw Error("Agent credential expired or revoked");
  return credential;
}

Credential authenticate(SQLite::Database& database, std::string_view token) {
  // One error serves a malformed token, an unknown identifier and a wrong secret, so the answer
  // doesn't tell which it was.
  const Error unknown("Invalid agent credential");
  const std::string id = named_by(token);
  if (id.empty()) throw unknown;
  const auto kept = sqlite::find(database, "SELECT digest FROM credentials WHERE id=?1", id);
  if (!kept || !crypto::equal_secrets(digest(token), *kept)) throw unknown;

  // Comes after the digest has matched, so that just the holder of the current token learns that
  // it is expired or revoked.
  Credential credential = find_valid(database, id);
  const std::uint64_t time = unix_seconds();
  // Saves a write on most requests: after a use noted at 1000, one at 1059 writes nothing and one
  // at 1060 is noted.
  if (!credential.last_used_at || time >= *credential.last_used_at + 60) {
    credential.last_used_at = time;
    sqlite::run(database, "UPDATE credentials SET document=?2 WHERE id=?1", id, record::to_text(credential));
  }
  return credential;
}

void require(const Credential& credential, Scope scope, bool read_only) {
  if (!credential.grant.allows(scope)) throw Error("Operation is outside the agent grant");
  if (read_only && !only_reads(scope)) throw Error("Operation requires write access");
}

void require_project(const Credential& credential, const std::optional<std::string>& project) {
  // A malformed identifier is refused even where the grant covers the whole installation.
  if (project) records::validate_id(*project);
  if (credential.grant.installation) return;
  if (!project) throw Error("Installation access is required");
  if (!credential.grant.projects.contains(*project)) throw Error("Project is outside the agent grant");
}

}  // namespace kivo::oauth
