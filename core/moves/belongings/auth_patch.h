// A project's sign-in settings in the hosted platform's words.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "common/record.h"
#include "core/moves/inspection/plan.h"
#include "core/records/auth.h"

namespace kivo::moves {

// Credentials that take the place of the local ones.
struct SmtpReplacement {
  records::SmtpConfig config;
  std::string password;
};
BOOST_DESCRIBE_STRUCT(SmtpReplacement, (), (config, password))

struct ProviderReplacement {
  std::string client_id, secret, url;

  static constexpr record::Rules rules = {.defaulted = {"url"}};
};
BOOST_DESCRIBE_STRUCT(ProviderReplacement, (), (client_id, secret, url))

struct AuthReplacements {
  std::optional<SmtpReplacement> smtp;
  std::map<std::string, ProviderReplacement> providers;

  static constexpr record::Rules rules = {.defaulted = {"providers"}};
};
BOOST_DESCRIBE_STRUCT(AuthReplacements, (), (smtp, providers))

void apply(const AuthReplacements& replacements, const AuthReview& review, records::AuthConfig& config,
           secrets::Secrets& secrets);

// What to change in the destination's settings. Throws where the platform couldn't use one of them.
Json make_auth_patch(const records::AuthConfig& config, const secrets::Secrets& secrets,
                     const AuthReview& review, const Json& destination);

// Whether the destination's settings are as the patch wants them. It doesn't show its secrets.
bool holds(const Json& settings, const Json& patch);

}  // namespace kivo::moves
