#include "guests/auth/settings.h"

#include <algorithm>
#include <vector>

#include "guests/auth/providers.h"
#include "guests/lib/settings.h"
#include "guests/lib/text.h"

namespace kivo::guests::auth {
namespace {

std::map<std::string, ProviderSettings> read_providers() {
  std::map<std::string, ProviderSettings> providers;
  for (const Provider& provider : all_providers()) {
    std::string start = "AUTHD_EXTERNAL_" + std::string(provider.name) + "_";
    for (char& c : start)
      if (c >= 'a' && c <= 'z') c -= 32;
    auto read = [&](const char* name) { return setting((start + name).c_str()); };
    if (read("ENABLED") != "true") continue;
    providers[std::string(provider.name)] = {read("CLIENT_ID"), read("SECRET"), read("REDIRECT_URI"),
                                             read("URL")};
  }
  return providers;
}

// The next pattern of a list with commas, in which a backslash stands before a comma that belongs to one.
std::string_view next_pattern(std::string_view& list) {
  size_t end = 0;
  while (end < list.size() && list[end] != ',') end += list[end] == '\\' ? 2 : 1;
  end = std::min(end, list.size());
  const std::string_view pattern = list.substr(0, end);
  list.remove_prefix(std::min(end + 1, list.size()));
  return pattern;
}

// Whether the page fits, and its host alone too where the pattern's isn't plain: else "https://1234#.x.com"
// would lead to machine 1234 where "https://*.x.com" is allowed.
bool fits_page(std::string_view pattern, std::string_view page) {
  auto up_to_host = [](std::string_view address, const char* ends) {
    const size_t begin = address.find("://");
    return begin == address.npos ? "" : address.substr(0, address.find_first_of(ends, begin + 3));
  };
  const std::string_view wanted = up_to_host(pattern, "/"), host = up_to_host(page, "/?#");
  if (host.find('@') != host.npos) return false;
  return fits(pattern, page) && (wanted.find_first_of("*?") == wanted.npos || fits(wanted, host));
}

// Settings can't hold a comma, and have other languages' letters as browsers send them. Programs ask for a
// page in either form.
std::string as_in_settings(std::string_view page) {
  std::string written;
  for (const char c : page)
    written += c == ',' || (c & 0x80) ? percent_encode(std::string_view(&c, 1)) : std::string(1, c);
  return written;
}

// Whether users keep their files there, be it behind the site's own name: a page among them would read who
// comes.
bool is_among_files(std::string_view page) {
  page = page.substr(0, page.find_first_of("?#"));
  const std::string path = percent_decode(page).value_or(std::string(page));
  std::vector<std::string_view> parts;
  for (std::string_view rest = path; !rest.empty();) {
    const std::string_view part = cut(rest, '/');
    if (part == ".." && !parts.empty()) parts.pop_back();  // as browsers do
    if (part != ".." && part != "." && !part.empty()) parts.push_back(part);
  }
  constexpr std::string_view files[] = {"storage", "v1"};
  return !std::ranges::search(parts, files).empty();
}

}  // namespace

Settings read_settings() {
  const auto login = read_login(needed("AUTHD_DB_DATABASE_URL"), "auth");
  if (!login) {
    std::fprintf(stderr, "AUTHD_DB_DATABASE_URL is no address of a database\n");
    std::exit(1);
  }
  Settings settings = {
      .login = *login,
      .secret = needed("AUTHD_JWT_SECRET"),
      .site = setting("AUTHD_SITE_URL", "http://localhost:3000"),
      .address = setting("API_EXTERNAL_URL"),
      .allowed = setting("AUTHD_URI_ALLOW_LIST"),
      .trusts_addresses = is_on("AUTHD_MAILER_AUTOCONFIRM"),
      .asks_old_address = is_on("AUTHD_MAILER_SECURE_EMAIL_CHANGE_ENABLED", true),
      .lifetime = int(number_setting("AUTHD_JWT_EXP", 3600)),
      .shortest_password = int(number_setting("AUTHD_PASSWORD_MIN_LENGTH", 6)),
      .between_mails = number_setting("AUTHD_SMTP_MAX_FREQUENCY", 60) * second,
      .mail = {.host = setting("AUTHD_SMTP_HOST"),
               .port = int(number_setting("AUTHD_SMTP_PORT", 587)),
               .user = setting("AUTHD_SMTP_USER"),
               .password = setting("AUTHD_SMTP_PASS"),
               .sender = setting("AUTHD_SMTP_ADMIN_EMAIL"),
               .sender_name = setting("AUTHD_SMTP_SENDER_NAME")},
      .providers = read_providers(),
  };
  const bool can_prove_addresses = !settings.mail.host.empty() || !settings.providers.empty();
  settings.sign_up = !is_on("AUTHD_DISABLE_SIGNUP") && (settings.trusts_addresses || can_prove_addresses);
  return settings;
}

bool fits(std::string_view pattern, std::string_view text) {
  // Up to where the part of the pattern that was read can fit. Trying each star's lengths one by one would
  // take for ever.
  std::vector<bool> reached(text.size() + 1);
  reached[0] = true;
  const auto is_sign = [](char letter) { return letter == '/' || letter == '.'; };
  while (!pattern.empty()) {
    const bool star = pattern[0] == '*', any = pattern.starts_with("**"), one = pattern[0] == '?';
    if (pattern[0] == '\\' && pattern.size() > 1) pattern.remove_prefix(1);
    std::vector<bool> next(text.size() + 1);
    next[0] = star && reached[0];
    for (size_t at = 0; at < text.size(); ++at)
      next[at + 1] = star  ? reached[at + 1] || (next[at] && (any || !is_sign(text[at])))
                     : one ? reached[at] && !is_sign(text[at])
                           : reached[at] && text[at] == pattern[0];
    reached = std::move(next);
    pattern.remove_prefix(any ? 2 : 1);
  }
  return reached.back();
}

bool may_lead_to(const Settings& settings, std::string_view page) {
  // Browsers read these in ways of their own.
  for (const char c : page)
    if (static_cast<unsigned char>(c) <= ' ' || c == '\\' || c == 0x7f) return false;
  if (page.size() > 2000 || is_among_files(page)) return false;
  if (const std::string written = as_in_settings(page); written != page && may_lead_to(settings, written))
    return true;

  const auto site = read_url(settings.site), wanted = read_url(page);
  if (site && wanted && wanted->user.empty() && wanted->password.empty() && site->scheme == wanted->scheme &&
      same_letters(site->host, wanted->host) && site->port == wanted->port) {
    std::string_view below = site->target, path = wanted->target;
    while (below.ends_with('/')) below.remove_suffix(1);
    const bool climbs = path.find("/..") != path.npos || lower_ascii(path).find("%2e") != path.npos;
    if (path.starts_with(below) && !climbs &&
        (path.size() == below.size() || std::string_view("/?#").find(path[below.size()]) != path.npos))
      return true;
  }
  for (std::string_view list = settings.allowed; !list.empty();)
    if (const std::string_view pattern = next_pattern(list); !pattern.empty() && fits_page(pattern, page))
      return true;
  return false;
}

}  // namespace kivo::guests::auth
