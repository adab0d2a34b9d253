/*
 * Trades an authorization code or a refresh token for a pair of tokens, and looks up or ends the
 * sessions that come of it. exchange holds the mutex of Renewals throughout: it looks for a recent
 * answer, runs one store transaction that prunes and branches by grant type, and remembers a first
 * renewal afterwards. Codes and first renewals both end in issue_tokens, which renews the
 * credential and overwrites its session's refresh digest. A used refresh token goes to
 * mcp_oauth_spent, and meeting it there again ends the connection.
 */
#include <algorithm>

#include "api/oauth/authorization.h"
#include "api/oauth/credentials.h"
#include "api/oauth/profiles.h"
#include "api/oauth/tables.h"
#include "common/crypto.h"
#include "core/secrets/secrets.h"

namespace kivo::oauth {
namespace {

constexpr std::uint64_t access_life = 900;
constexpr std::int64_t refresh_life = 2'592'000;  // 30 days
// A program that renews whenever its access token runs out does so 2,592,000 / 900 = 2,880 times
// in 30 days, which stays below this.
constexpr int most_renewals = 4096;               // while their refresh tokens are remembered

// The reference points into the optional, so it must not outlive the request it came from.
const std::string& given(const std::optional<std::string>& value, const char* refusal) {
  if (!value) throw Error(refusal);
  return *value;
}

void validate_verifier(const std::string& verifier) {
  // Asking for c < 0x80 first keeps a locale from letting other letters through, and the unsigned
  // type keeps the argument within what isalnum accepts.
  const auto fits = [](unsigned char c) {
    return c < 0x80 && (std::isalnum(c) || std::string_view("-._~").find(c) != std::string_view::npos);
  };
  if (verifier.size() < 43 || verifier.size() > 128 || !std::ranges::all_of(verifier, fits))
    throw Error("Invalid verifier");
}

// Both checks come before the first write. A credential has one session row: the first call
// inserts it, later ones replace just the refresh digest and the expiry. Client, resource and
// profile stay as first recorded, and the previous refresh token no longer matches.
Tokens issue_tokens(SQLite::Database& database, const TokenRequest& asked, const std::string& issuer,
                    const std::string& credential_id, const std::string& profile) {
  if (address(issuer, profile) != asked.resource) throw Error("Resource changed");
  Credential credential = find_credential(database, credential_id);
  if (credential.revoked) throw Error("Connection revoked");
  const Tokens tokens = {.access_token = renew(database, std::move(credential), access_life),
                         .expires_in = access_life,
                         .refresh_token = secrets::random_secret()};
  sqlite::run(database, R"(INSERT INTO mcp_oauth_sessions VALUES(?1,?2,?3,?4,?5,?6)
      ON CONFLICT(credential) DO UPDATE SET refresh=excluded.refresh,expires=excluded.expires)",
              credential_id, asked.client_id, asked.resource, profile, digest(tokens.refresh_token),
              now() + refresh_life);
  return tokens;
}

// A code belongs to the program that asked for it, which proves itself by the verifier.
Tokens exchange_code(SQLite::Database& database, const TokenRequest& asked, const std::string& issuer) {
  const std::string code = digest(given(asked.code, "Missing code"));
  const auto document = sqlite::find(
      database, "SELECT document FROM mcp_oauth_codes WHERE digest=?1 AND expires>?2", code, now());
  if (!document) throw Error("Invalid code");
  const auto allowed = record::from_text<Allowed>(*document);
  if (allowed.client.client_id != asked.client_id || allowed.resource != asked.resource ||
      allowed.redirect_uri != asked.redirect_uri)
    throw Error("Code binding mismatch");
  const std::string& verifier = given(asked.code_verifier, "Missing verifier");
  validate_verifier(verifier);
  if (!crypto::equal_secrets(crypto::to_base64url(crypto::sha256(verifier)), allowed.challenge))
    throw Error("PKCE mismatch");
  // Once the row is gone, a second exchange of the same code ends in "Invalid code".
  sqlite::run(database, "DELETE FROM mcp_oauth_codes WHERE digest=?1", code);
  return issue_tokens(database, asked, issuer, allowed.credential, allowed.profile);
}

// `before` is what such a request got just now. Nothing when the token was used earlier: then the connection
// is over.
std::optional<Tokens> refresh(SQLite::Database& database, const std::optional<Tokens>& before,
                              const TokenRequest& asked, const std::string& issuer) {
  const std::string token = digest(given(asked.refresh_token, "Missing refresh token"));
  // A repeated request gets the same answer while that answer's refresh token is still the
  // session's current one. Say R1 was traded for R2 and the reply got lost: asking with R1 again
  // finds R2 in the session and returns the same pair. If another authorization has replaced R2
  // since, the lookup finds nothing and R1 is judged below as spent.
  if (before) {
    const auto credential =
        sqlite::find(database, "SELECT credential FROM mcp_oauth_sessions WHERE refresh=?1",
                     digest(before->refresh_token));
    if (credential && !find_credential(database, *credential).revoked) return before;
  }
  if (const auto credential =
          sqlite::find(database, "SELECT credential FROM mcp_oauth_spent WHERE digest=?1", token)) {
    // Returning nothing, not throwing, lets the transaction's callback end normally with the
    // revocation in it. exchange throws afterwards.
    revoke(database, *credential);
    return std::nullopt;
  }

  SQLite::Statement query(
      database,
      "SELECT credential,profile,expires FROM mcp_oauth_sessions WHERE refresh=?1 AND client=?2 AND "
      "resource=?3");
  SQLite::bind(query, token, asked.client_id, asked.resource);
  if (!query.executeStep()) throw Error("Invalid refresh");
  const std::string credential = query.getColumn(0), profile = query.getColumn(1);
  const std::int64_t expires = query.getColumn(2).getInt64();
  query.reset();
  if (expires <= now()) throw Error("Refresh expired");

  // count(*) gives a row even when nothing matches, so there is a value to dereference.
  const auto spent = sqlite::find(
      database, "SELECT count(*) FROM mcp_oauth_spent WHERE credential=?1 AND expires>?2", credential, now());
  if (std::stoi(*spent) >= most_renewals) throw Error("Refresh limit reached; reauthorize connection");
  // The old token is noted as spent before issue_tokens overwrites its digest in the session. It
  // is remembered until the time at which it would have expired.
  sqlite::run(database, "INSERT INTO mcp_oauth_spent VALUES(?1,?2,?3)", token, credential, expires);
  return issue_tokens(database, asked, issuer, credential, profile);
}

}  // namespace

// The request must carry a refresh token. The answer is filed under the request as it came and
// under the same request with the new token, so using the new one at once also gives this pair
// again. The list holds copies, so changing `asked` in the loop doesn't affect it.
void Renewals::add(TokenRequest asked, const Tokens& tokens) {
  const auto time = Clock::now();
  std::erase_if(answers_, [&](const auto& entry) { return entry.second.end <= time; });
  for (const auto& token : {*asked.refresh_token, tokens.refresh_token}) {
    asked.refresh_token = token;
    answers_[digest(record::to_text(asked))] = {tokens, time + life};
  }
}

std::optional<Tokens> Renewals::find(const TokenRequest& asked) const {
  const auto answer = answers_.find(digest(record::to_text(asked)));
  if (answer == answers_.end() || answer->second.end <= Clock::now()) return std::nullopt;
  return answer->second.tokens;
}

Tokens exchange(Store& store, Renewals& renewals, const TokenRequest& asked, const std::string& issuer) {
  Lock lock(renewals.mutex);
  const std::optional<Tokens> before = renewals.find(asked);
  const auto tokens = store.transaction([&](SQLite::Database& database) -> std::optional<Tokens> {
    prune(database);
    if (asked.grant_type == "authorization_code") return exchange_code(database, asked, issuer);
    if (asked.grant_type == "refresh_token") return refresh(database, before, asked, issuer);
    throw Error("Unsupported grant type");
  });
  if (!tokens) throw Error("Refresh reuse revoked connection");
  // A repeated answer isn't added again, so repeating a request doesn't prolong the time it is
  // held.
  if (asked.grant_type == "refresh_token" && !before) renewals.add(asked, *tokens);
  return *tokens;
}

// Gives the row even when it has expired; comparing `expires`, the end of the refresh token, is
// left to the caller.
std::optional<Session> find_session(SQLite::Database& database, const std::string& credential) {
  SQLite::Statement query(database, "SELECT resource,expires FROM mcp_oauth_sessions WHERE credential=?1");
  query.bind(1, credential);
  if (!query.executeStep()) return std::nullopt;
  return Session{query.getColumn(0), query.getColumn(1).getInt64()};
}

// The token may be the session's refresh token or one whose digest stands in credentials. The
// client must match, too; otherwise no row changes and no error is raised. json('true') stores a
// JSON boolean, not a string.
void revoke_connection(SQLite::Database& database, const Revocation& asked) {
  sqlite::run(database, R"(UPDATE credentials SET document=json_set(document,'$.revoked',json('true'))
      WHERE id IN (SELECT credential FROM mcp_oauth_sessions
                   WHERE client=?1 AND (refresh=?2 OR credential IN (SELECT id FROM credentials WHERE digest=?2))))",
              asked.client_id, digest(asked.token));
}

}  // namespace kivo::oauth
