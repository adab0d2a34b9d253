// The secrets of one project, and the tokens made from them.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "common/record.h"

namespace kivo::secrets {

// A secret as a whole: never logged, kept in the secret store (store.h) alone.
struct Secrets {
  std::optional<std::string> smtp_password;
  std::map<std::string, std::string> functions;  // of edge functions, by name
  std::map<std::string, std::string> oauth;      // client secrets, by provider
  std::string password;                          // of the database
  std::string jwt_secret;
  std::string anon_key;
  std::string service_key;

  bool operator==(const Secrets&) const = default;
  static constexpr record::Rules rules = {.names = record::Names::as_written,
                                          .defaulted = {"smtp_password", "functions", "oauth"}};
};
BOOST_DESCRIBE_STRUCT(Secrets, (),
                      (smtp_password, functions, oauth, password, jwt_secret, anon_key, service_key))

// A new set around the database password that the caller chose.
Secrets make_secrets(std::string password);

// 32 random bytes as 43 characters of base64url.
std::string random_secret();

// The API key for a role: an HS256 token that stays valid for ten years.
std::string sign_role_token(std::string_view secret, std::string_view role);

// Whether the token was signed with the secret and hasn't expired.
bool valid_jwt(std::string_view token, std::string_view secret);

// Secret of the project's S3 access key. It changes with the JWT secret only.
std::string s3_secret(const Secrets& secrets);

}  // namespace kivo::secrets
