// A project's Auth settings: how its mail is sent, where sign-ins may return to, and
// which providers it trusts. No secret is in them; those are in the project's `Secrets`.
#pragma once

#include <array>
#include <boost/describe.hpp>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/record_rules.h"
#include "common/sign_in_providers.h"
#include "core/secrets/secrets.h"

namespace kivo::records {

struct SmtpConfig {
  bool enabled = false;
  std::string host;
  std::uint16_t port = 587;
  std::string username;
  std::string sender_email;
  std::string sender_name;
  bool has_password = false;

  bool operator==(const SmtpConfig&) const = default;

  static constexpr record::Rules rules = {.defaulted = record::all};
};
BOOST_DESCRIBE_STRUCT(SmtpConfig, (),
                      (enabled, host, port, username, sender_email, sender_name, has_password))

struct Provider {
  bool enabled = false;
  std::string client_id;
  std::string url;  // of azure, gitlab and keycloak alone
  bool has_secret = false;

  bool operator==(const Provider&) const = default;

  static constexpr record::Rules rules = {.defaulted = {"url", "has_secret"}};
};
BOOST_DESCRIBE_STRUCT(Provider, (), (enabled, client_id, url, has_secret))

struct AuthConfig {
  SmtpConfig smtp;
  bool confirm_email = false;
  bool secure_email_change = true;
  std::vector<std::string> redirect_urls;  // sorted, each once
  std::map<std::string, Provider> providers;

  bool operator==(const AuthConfig&) const = default;

  static constexpr record::Rules rules = {.defaulted = record::all};
};
BOOST_DESCRIBE_STRUCT(AuthConfig, (), (smtp, confirm_email, secure_email_change, redirect_urls, providers))

// What a user asks to change. An absent member leaves its setting as it is.

struct SmtpUpdate {
  std::optional<bool> enabled;
  std::optional<std::string> host;
  std::optional<std::uint16_t> port;
  std::optional<std::string> username;
  std::optional<std::string> sender_email;
  std::optional<std::string> sender_name;
  std::optional<std::string> password;
  bool clear_password = false;

  static constexpr record::Rules rules = {.defaulted = {"clear_password"}};
};
BOOST_DESCRIBE_STRUCT(SmtpUpdate, (),
                      (enabled, host, port, username, sender_email, sender_name, password, clear_password))

struct ProviderUpdate {
  bool enabled = false;
  std::string client_id;
  std::string url;
  std::optional<std::string> secret;
  bool clear_secret = false;

  static constexpr record::Rules rules = {.defaulted = {"url", "clear_secret"}};
};
BOOST_DESCRIBE_STRUCT(ProviderUpdate, (), (enabled, client_id, url, secret, clear_secret))

struct AuthUpdate {
  std::optional<SmtpUpdate> smtp;
  std::optional<bool> confirm_email;
  std::optional<bool> secure_email_change;
  std::optional<std::vector<std::string>> redirect_urls;
  std::map<std::string, ProviderUpdate> providers;

  static constexpr record::Rules rules = {.defaulted = {"providers"}};
};
BOOST_DESCRIBE_STRUCT(AuthUpdate, (), (smtp, confirm_email, secure_email_change, redirect_urls, providers))

inline constexpr auto supported_providers = [] {
  std::array<std::string_view, std::size(sign_in_providers)> names;
  for (std::size_t i = 0; i < names.size(); ++i) names[i] = sign_in_providers[i].name;
  return names;
}();

// Whether projects may name an address of their own for it.
constexpr bool has_own_url(std::string_view provider) {
  for (const SignInProvider& known : sign_in_providers)
    if (known.name == provider) return !known.own_url.empty();
  return false;
}

// Applies the update to both the settings and the secrets, or, when it throws, to neither.
void apply(const AuthUpdate& update, AuthConfig& config, secrets::Secrets& secrets);

// Throws when the settings and the secrets don't go together, as in a tampered backup.
void validate(const AuthConfig& config, const secrets::Secrets& secrets);

// What the Auth service reads from its environment. `public_url` is the address under
// which the project's API is reached.
std::map<std::string, std::string> environment(const AuthConfig& config, const secrets::Secrets& secrets,
                                               std::string_view public_url);

}  // namespace kivo::records
