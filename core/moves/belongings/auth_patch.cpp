/*
 * Translates a project's sign-in settings into a patch for the hosted platform and refuses what
 * couldn't work there. apply puts replacement credentials into the local config and secrets, and
 * has to run before make_auth_patch, which reads only those two. The patch holds just what the
 * review selected, and each of its keys must exist in the destination's settings. Afterwards holds
 * can compare settings with the patch, except for the secrets.
 */
#include "core/moves/belongings/auth_patch.h"

#include <arpa/inet.h>

#include <algorithm>

#include "common/error.h"
#include "common/sign_in_providers.h"
#include "common/utf8.h"
#include "core/records/rules.h"

namespace kivo::moves {
namespace {

// start is in host byte order, and bits is the length of the prefix, from 1 to 32; 32 means a
// single address.
struct Range {
  std::uint32_t start;
  int bits;
};

bool is_private(std::uint32_t address) {
  constexpr Range ranges[] = {{0x00000000, 32}, {0xffffffff, 32}, {0x0a000000, 8}, {0x7f000000, 8},
                              {0xac100000, 12}, {0xc0a80000, 16}, {0xa9fe0000, 16}};
  return std::ranges::any_of(
      ranges, [&](const Range& range) { return (address ^ range.start) >> (32 - range.bits) == 0; });
}

// The masks cover fe80 to febf for link-local addresses, and fc and fd as first byte for unique
// local ones. An IPv4 address in IPv6 form is refused even if the IPv4 address is public.
bool is_private(const in6_addr& address) {
  const std::uint8_t first = address.s6_addr[0], second = address.s6_addr[1];
  return IN6_IS_ADDR_UNSPECIFIED(&address) || IN6_IS_ADDR_LOOPBACK(&address) ||
         IN6_IS_ADDR_V4MAPPED(&address) || (first == 0xfe && (second & 0xc0) == 0x80) ||
         (first & 0xfe) == 0xfc;
}

// Whether a mail server of that name could be meant for the whole Internet.
bool is_public(std::string host) {
  // Addresses are tried first, then names, which are judged by their text without a lookup.
  // Endings are compared in lower case, so the caller has to convert the name. An empty name and
  // one such as "mail" fail for want of a dot, and "nas.local." fails once its last dot is gone.
  in_addr v4;
  in6_addr v6;
  if (::inet_pton(AF_INET, host.c_str(), &v4) == 1) return !is_private(ntohl(v4.s_addr));
  if (::inet_pton(AF_INET6, host.c_str(), &v6) == 1) return !is_private(v6);
  if (host.ends_with('.')) host.pop_back();
  return host.find('.') != host.npos && !host.ends_with(".localhost") && !host.ends_with(".local");
}

void add_smtp(Json& patch, const records::SmtpConfig& smtp, const std::optional<std::string>& password) {
  if (!smtp.enabled) throw Error("This project sends no email, so there’s no mail server to move.");
  const std::string host = lower_case(smtp.host);
  if (!is_public(host))
    throw Error(
        "The mail server is on your own network, where the hosted project can’t reach it. Enter another "
        "one.");
  if (password.value_or("").empty()) throw Error("The mail server needs a password.");
  patch["smtp_host"] = host;
  patch["smtp_port"] = std::to_string(smtp.port);
  patch["smtp_user"] = smtp.username;
  patch["smtp_pass"] = *password;
  patch["smtp_admin_email"] = smtp.sender_email;
  patch["smtp_sender_name"] = smtp.sender_name;
}

void add_provider(Json& patch, const std::string& name, const records::AuthConfig& config,
                  const secrets::Secrets& secrets) {
  const auto known = std::ranges::find(sign_in_providers, name, &SignInProvider::name);
  if (known == std::end(sign_in_providers)) throw Error("Nobody can sign in with " + name + ".");
  const std::string title(known->title);
  const auto provider = config.providers.find(name);
  if (provider == config.providers.end())
    throw Error(title + " isn’t set up here. Enter its credentials, or leave it out.");
  const auto secret = secrets.oauth.find(name);
  if (secret == secrets.oauth.end())
    throw Error(title + " has no client secret. Enter one, or leave it out.");
  const std::string prefix = "external_" + name;
  patch[prefix + "_client_id"] = provider->second.client_id;
  patch[prefix + "_secret"] = secret->second;
  patch[prefix + "_enabled"] = true;
  // An empty URL gets no key, so the destination needn't know one for this provider.
  if (!provider->second.url.empty()) patch[prefix + "_url"] = provider->second.url;
}

}  // namespace

// Collects everything in one update and applies it last, so a replacement for something that
// wasn't selected throws while config and secrets are still unchanged.
void apply(const AuthReplacements& replacements, const AuthReview& review, records::AuthConfig& config,
           secrets::Secrets& secrets) {
  if (replacements.smtp && !review.copy_smtp)
    throw Error("Select SMTP before supplying replacement credentials");
  records::AuthUpdate update;
  if (replacements.smtp) {
    const auto& [smtp, password] = *replacements.smtp;
    update.smtp = records::SmtpUpdate{.enabled = true,
                                      .host = smtp.host,
                                      .port = smtp.port,
                                      .username = smtp.username,
                                      .sender_email = smtp.sender_email,
                                      .sender_name = smtp.sender_name,
                                      .password = password};
  }
  for (const auto& [name, replacement] : replacements.providers) {
    if (!std::ranges::count(review.providers, name))
      throw Error("Select each provider before supplying replacement credentials");
    update.providers[name] = {.enabled = true,
                              .client_id = replacement.client_id,
                              .url = replacement.url,
                              .secret = replacement.secret};
  }
  records::apply(update, config, secrets);
}

Json make_auth_patch(const records::AuthConfig& config, const secrets::Secrets& secrets,
                     const AuthReview& review, const Json& destination) {
  Json patch = Json::object();
  const auto checked = [](const std::string& url) {
    return within("The URL " + url + " can’t be used. It must be complete, such as https://example.com.",
                  [&] { return records::validate_url(url); });
  };
  // Redirect URLs go along only with a site URL. With a site URL and no redirect URLs, the allow
  // list is set to an empty text.
  if (!review.site_url.empty()) {
    patch["site_url"] = checked(review.site_url);
    if (review.redirect_urls.size() > 32) throw Error("Too many redirect URLs");
    std::string allowed;
    for (const std::string& url : review.redirect_urls)
      allowed += (allowed.empty() ? "" : ",") + checked(url);
    patch["uri_allow_list"] = allowed;
  }
  if (review.copy_email_policy) {
    // The platform's setting is the opposite: where emails must be confirmed, autoconfirm is
    // false.
    patch["mailer_autoconfirm"] = !config.confirm_email;
    patch["mailer_secure_email_change_enabled"] = config.secure_email_change;
  }
  if (review.copy_smtp) add_smtp(patch, config.smtp, secrets.smtp_password);
  for (const std::string& name : review.providers) add_provider(patch, name, config, secrets);
  // Checked on the finished patch, before the caller has anything to send. Settings that aren't an
  // object fail on the first key, while an empty patch passes with any.
  for (const auto& [key, value] : patch.items())
    if (!destination.is_object() || !destination.contains(key))
      throw Error(
          "The hosted project doesn’t know all of the sign-in settings that were chosen. Leave some out.");
  return patch;
}

// Keys that the patch lacks aren't compared, and an empty patch holds for any settings. True says
// nothing about the passwords and client secrets, which are skipped.
bool holds(const Json& settings, const Json& patch) {
  for (const auto& [key, value] : patch.items()) {
    if (key == "smtp_pass" || key.ends_with("_secret")) continue;
    if (!settings.is_object() || !settings.contains(key) || !json::identical(settings.at(key), value))
      return false;
  }
  return true;
}

}  // namespace kivo::moves
