/*
 * Changes a project's Auth settings and turns them into variables for the Auth service. An update
 * is merged into copies of the settings and the secrets, the merged whole is validated, and only
 * then do the copies replace the originals. Helpers may therefore throw halfway through a change.
 * Incomplete settings are accepted as long as they are switched off, and `environment` leaves
 * switched-off mail and providers out.
 */
#include "core/records/auth.h"

#include <algorithm>
#include <boost/asio/ip/address.hpp>

#include "common/failures.h"
#include "core/records/rules.h"

namespace kivo::records {
namespace {

template <class T>
void replace(T& setting, const std::optional<T>& update) {
  if (update) setting = *update;
}

// Accepts an IP address or a host name, whose labels are cut off the front one by one.
// "mail.example.org." loses its final dot and passes with three labels, while "a..b" fails at the
// empty one in the middle.
bool is_hostname(std::string_view text) {
  boost::system::error_code no_address;
  boost::asio::ip::make_address(text, no_address);
  if (!no_address) return true;
  if (text.ends_with('.')) text.remove_suffix(1);
  if (text.empty() || text.size() > 253) return false;
  while (true) {
    std::string_view label = text.substr(0, text.find('.'));
    // The test for ASCII comes first because `isalnum` depends on the locale and might accept
    // other bytes.
    bool letters = std::ranges::all_of(
        label, [](unsigned char c) { return c < 0x80 && (std::isalnum(c) || c == '-' || c == '_'); });
    if (label.empty() || label.size() > 63 || !letters || label.front() == '-' || label.back() == '-')
      return false;
    if (label.size() == text.size()) return true;
    text.remove_prefix(label.size() + 1);
  }
}

// Splits at the first @. In "a@b@c" the rest, "b@c", is no host name, so a second @ is refused
// without a check of its own.
bool is_email_address(std::string_view text) {
  size_t at = text.find('@');
  return at != 0 && at != text.npos && is_hostname(text.substr(at + 1)) &&
         text.find_first_of(" ,;:<>()[]\\\"") == text.npos;
}

// The caller brings the error to throw, so the SMTP password and OAuth secrets share one rule but
// get their own messages.
void validate_secret(std::string_view secret, const Error& refusal) {
  if (secret.empty() || secret.size() > 8192 || has_control_characters(secret)) throw refusal;
}

void validate_smtp(const SmtpConfig& smtp, const std::optional<std::string>& password) {
  for (const auto* field : {&smtp.host, &smtp.username, &smtp.sender_email, &smtp.sender_name})
    if (field->size() > 320 || has_control_characters(*field)) throw named_error("smtp_field");
  if (smtp.host.find_first_of("/@?# ") != smtp.host.npos) throw named_error("unclean_smtp_host");
  if (!smtp.host.empty() && !is_hostname(smtp.host)) throw named_error("smtp_host");
  if (!smtp.sender_email.empty() && !is_email_address(smtp.sender_email)) throw named_error("sender_address");
  if (password) validate_secret(*password, named_error("smtp_password"));
  if (smtp.port == 0) throw named_error("smtp_port");
  // Servers that catch mail for tests ask for no login.
  const bool half_a_login = smtp.username.empty() == password.has_value();
  // A username without a password compares false with false, a password without a username true
  // with true: both are half a login. With both or neither the two sides differ. Completeness is
  // asked for only once mail is enabled, so a half-filled form can be saved while it is off.
  if (smtp.enabled &&
      (smtp.host.empty() || smtp.sender_email.empty() || smtp.sender_name.empty() || half_a_login))
    throw named_error("smtp_settings",
                      " host, port, sender email and sender name, and username and password or neither");
}

// `secret` is null when none is stored. The limits hold for disabled providers too; a client ID, a
// secret and Keycloak's address are required only of enabled ones.
void validate_provider(const std::string& name, const Provider& provider, const std::string* secret) {
  if (std::ranges::find(supported_providers, name) == supported_providers.end())
    throw Error("Unsupported OAuth provider");
  if (provider.client_id.size() > 2048 || has_control_characters(provider.client_id))
    throw named_error("client_id");
  if (secret)
    validate_secret(*secret, Error("OAuth secret must contain 1–8192 bytes without control characters"));
  if (!provider.url.empty()) {
    if (!has_own_url(name)) throw named_error("provider_url_fixed");
    validate_url(provider.url);
  }
  if (provider.enabled && name == "keycloak" && provider.url.empty()) throw named_error("realm_url_missing");
  if (provider.enabled && (provider.client_id.empty() || !secret)) throw named_error("provider_unfinished");
}

void apply_smtp(const SmtpUpdate& update, SmtpConfig& smtp, std::optional<std::string>& password) {
  replace(smtp.enabled, update.enabled);
  replace(smtp.host, update.host);
  replace(smtp.port, update.port);
  replace(smtp.username, update.username);
  replace(smtp.sender_email, update.sender_email);
  replace(smtp.sender_name, update.sender_name);
  if (update.password && update.clear_password)
    throw Error("Choose either a new SMTP password or clear password");
  if (update.password) password = update.password;
  if (update.clear_password) password.reset();
  // Derived from the secret itself after both kinds of change, so the flag can't drift from what
  // is stored.
  smtp.has_password = password.has_value();
}

// Unlike the SMTP update, this replaces the provider's settings as a whole: an empty address
// clears the old one. Only the secret is kept when the update doesn't mention it.
void apply_provider(const std::string& name, const ProviderUpdate& update, AuthConfig& config,
                    std::map<std::string, std::string>& secrets) {
  if (update.secret && update.clear_secret) throw Error("Choose either a new secret or clear secret");
  if (update.secret) secrets[name] = *update.secret;
  if (update.clear_secret) secrets.erase(name);
  config.providers[name] = {.enabled = update.enabled,
                            .client_id = update.client_id,
                            .url = update.url.empty() ? "" : validate_url(update.url),
                            .has_secret = secrets.contains(name)};
}

// Patterns are matched against where a sign-in wants to return to; ours mean themselves.
std::string escape_glob(std::string_view text) {
  std::string escaped;
  for (char c : text) {
    if (std::string_view("\\*?[]{}").find(c) != std::string_view::npos) escaped += '\\';
    escaped += c;
  }
  return escaped;
}

}  // namespace

void apply(const AuthUpdate& update, AuthConfig& config, secrets::Secrets& secrets) {
  AuthConfig next = config;
  secrets::Secrets next_secrets = secrets;
  replace(next.confirm_email, update.confirm_email);
  replace(next.secure_email_change, update.secure_email_change);
  if (update.smtp) apply_smtp(*update.smtp, next.smtp, next_secrets.smtp_password);
  if (update.redirect_urls) {
    next.redirect_urls.clear();
    for (const auto& url : *update.redirect_urls) next.redirect_urls.push_back(validate_url(url));
    // Sorting brings equal addresses together, as `unique` drops only neighbours. It also makes
    // the same addresses in another order compare equal, which spares the project a restart.
    std::ranges::sort(next.redirect_urls);
    next.redirect_urls.erase(std::ranges::unique(next.redirect_urls).begin(), next.redirect_urls.end());
  }
  for (const auto& [name, provider] : update.providers)
    apply_provider(name, provider, next, next_secrets.oauth);
  // Checks the merged result, not just the update, because a change can be fine alone and still
  // not fit what was there, such as clearing the password of enabled mail that has a username.
  validate(next, next_secrets);
  config = std::move(next);
  secrets = std::move(next_secrets);
}

void validate(const AuthConfig& config, const secrets::Secrets& secrets) {
  validate_smtp(config.smtp, secrets.smtp_password);
  if (config.redirect_urls.size() > 32) throw named_error("too_many_redirect_urls");
  for (const auto& url : config.redirect_urls) validate_url(url);

  size_t size = 0;
  for (const auto& [name, provider] : config.providers) {
    auto secret = secrets.oauth.find(name);
    bool has_secret = secret != secrets.oauth.end();
    validate_provider(name, provider, has_secret ? &secret->second : nullptr);
    size += provider.client_id.size() + provider.url.size() + (has_secret ? secret->second.size() : 0);
  }
  // The sum covers client IDs, addresses and secrets. At their limits of 2048 and 8192 bytes, four
  // providers without addresses take 40,960 bytes and fit into 49,152; five take 51,200 and don't.
  if (size > 48 * 1024) throw Error("OAuth configuration exceeds the 48 KB limit");
}

std::map<std::string, std::string> environment(const AuthConfig& config, const secrets::Secrets& secrets,
                                               std::string_view public_url) {
  auto text = [](bool value) { return value ? "true" : "false"; };
  std::string allowed;
  for (const auto& url : config.redirect_urls) allowed += (allowed.empty() ? "" : ",") + escape_glob(url);
  // Autoconfirm is the opposite of the setting: with `confirm_email` off, the service is told
  // "true".
  std::map<std::string, std::string> variables = {
      {"AUTHD_URI_ALLOW_LIST", allowed},
      {"AUTHD_MAILER_AUTOCONFIRM", text(!config.confirm_email)},
      {"AUTHD_MAILER_SECURE_EMAIL_CHANGE_ENABLED", text(config.secure_email_change)},
  };
  if (config.smtp.enabled) {
    variables["AUTHD_SMTP_HOST"] = config.smtp.host;
    variables["AUTHD_SMTP_PORT"] = std::to_string(config.smtp.port);
    variables["AUTHD_SMTP_USER"] = config.smtp.username;
    // Empty for a server that asks for no login.
    variables["AUTHD_SMTP_PASS"] = secrets.smtp_password.value_or("");
    variables["AUTHD_SMTP_ADMIN_EMAIL"] = config.smtp.sender_email;
    variables["AUTHD_SMTP_SENDER_NAME"] = config.smtp.sender_name;
  }
  for (const auto& [name, provider] : config.providers) {
    if (!provider.enabled) continue;
    std::string start = "AUTHD_EXTERNAL_" + name + "_";
    // For "gitlab" the prefix becomes "AUTHD_EXTERNAL_GITLAB_". The lambda takes an unsigned char
    // because `toupper` is undefined for negative values.
    std::ranges::transform(start, start.begin(), [](unsigned char c) { return std::toupper(c); });
    variables[start + "ENABLED"] = text(true);
    variables[start + "CLIENT_ID"] = provider.client_id;
    if (auto secret = secrets.oauth.find(name); secret != secrets.oauth.end())
      variables[start + "SECRET"] = secret->second;
    // The path is appended as it stands, so `public_url` has to come without a slash at its end.
    variables[start + "REDIRECT_URI"] = std::string(public_url) + "/auth/v1/callback";
    if (!provider.url.empty()) variables[start + "URL"] = provider.url;
  }
  return variables;
}

}  // namespace kivo::records
