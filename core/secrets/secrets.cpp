/*
 * Makes the random and derived secrets of a project and checks HS256 tokens. One random JWT secret
 * is the root: both API keys are signed with it and the S3 secret is computed from it, so whoever
 * replaces it has to sign the keys anew. Nothing is stored here; checking a token takes the token,
 * the secret and the clock.
 */
#include "core/secrets/secrets.h"

#include "common/clock.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/json.h"

namespace kivo::secrets {
namespace {

using crypto::from_base64url, crypto::to_base64url;

// 3650 days of 86,400 seconds, so leap days aren't counted.
constexpr std::uint64_t ten_years = 315'360'000;  // seconds

// Never to be changed: the S3 secrets of all projects come from it.
constexpr std::string_view s3_label = "kivo-desktop storage s3 key v1";

std::optional<Json> decode_part(std::string_view part) {
  std::optional<std::string> text = from_base64url(part);
  if (!text) return std::nullopt;
  try {
    return json::parse(*text);
  } catch (const Error&) {
    return std::nullopt;
  }
}

}  // namespace

Secrets make_secrets(std::string password) {
  Secrets made;
  made.password = std::move(password);
  made.jwt_secret = random_secret();
  made.anon_key = sign_role_token(made.jwt_secret, "anon");
  made.service_key = sign_role_token(made.jwt_secret, "service_role");
  return made;
}

std::string random_secret() { return to_base64url(crypto::random_bytes(32)); }

std::string sign_role_token(std::string_view secret, std::string_view role) {
  const std::uint64_t now = unix_seconds();
  const Json claims = {{"exp", now + ten_years}, {"iat", now}, {"iss", "voveraze-demo"}, {"role", role}};
  return crypto::web_token(secret, json::to_text(claims));
}

// Splits at the first and the last dot: of "a.b.c.d" the claims would be "b.c", which isn't
// base64url because of its dot.
bool valid_jwt(std::string_view token, std::string_view secret) {
  const size_t last = token.rfind('.'), first = token.find('.');
  if (first == last) return false;  // none, or a single one
  const std::string_view signed_text = token.substr(0, last);

  const auto header = decode_part(signed_text.substr(0, first));
  const auto claims = decode_part(signed_text.substr(first + 1));
  const auto signature = from_base64url(token.substr(last + 1));
  if (!header || !claims || !signature || !header->is_object() || !claims->is_object()) return false;

  const auto algorithm = header->find("alg");
  if (algorithm == header->end() || *algorithm != "HS256") return false;
  const auto expiry = claims->find("exp");
  // A negative, fractional or quoted expiry is no unsigned number and is refused. A token whose
  // expiry equals the present second has already expired.
  if (expiry == claims->end() || !expiry->is_number_unsigned() ||
      unix_seconds() >= expiry->get<std::uint64_t>())
    return false;
  return crypto::equal_secrets(*signature, crypto::hmac_sha256(secret, signed_text));
}

std::string s3_secret(const Secrets& secrets) {
  static_assert(s3_label.size() == 30);
  // The 32 bytes of the HMAC become 43 characters.
  return to_base64url(crypto::hmac_sha256(secrets.jwt_secret, s3_label));
}

}  // namespace kivo::secrets
