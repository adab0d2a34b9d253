// What the project's owner has chosen for its accounts.
#pragma once

#include <map>
#include <string>

#include "guests/lib/mail.h"
#include "guests/lib/postgres.h"

namespace kivo::guests::auth {

struct ProviderSettings {
  std::string client, secret, redirect;
  std::string url;  // in place of the provider's own address
};

struct Settings {
  Login login;
  std::string secret;     // signs the tokens
  std::string site;       // where people are led back to
  std::string address;    // of this service, as browsers reach it
  std::string allowed;    // further places to lead back to
  bool sign_up = true;    // anybody may
  bool trusts_addresses;  // without a mail that proves them
  bool asks_old_address;  // too, before an address changes
  int lifetime, shortest_password;
  Time between_mails;                                 // to one address
  MailServer mail;                                    // without a host there is none
  std::map<std::string, ProviderSettings> providers;  // those that are on
};

Settings read_settings();

// Whether people may be led to this page: the site, what lies below it, or what the owner allows.
bool may_lead_to(const Settings& settings, std::string_view page);

// Patterns: * is any text without "/" and ".", ** any, ? one letter; a backslash takes the meaning away.
bool fits(std::string_view pattern, std::string_view text);

}  // namespace kivo::guests::auth
