#include "core/hosted/rules.h"

#include <algorithm>
#include <boost/url.hpp>

#include "common/crypto.h"
#include "common/failures.h"
#include "common/http/url.h"
#include "common/text.h"
#include "core/records/rules.h"

namespace kivo::hosted {
namespace {

constexpr std::string_view digits = "0123456789", small = "abcdefghijklmnopqrstuvwxyz",
                           capital = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";

bool consists_of(std::string_view text, std::initializer_list<std::string_view> sets) {
  return std::ranges::all_of(text, [&](char sign) {
    return std::ranges::any_of(sets, [&](std::string_view set) { return set.find(sign) != set.npos; });
  });
}

// People paste passwords as they are, with signs that have to be written otherwise in a URL.
std::string escape_credentials(std::string_view credentials) {
  std::string escaped;
  for (std::size_t i = 0; i < credentials.size(); i++) {
    const std::string_view sign = credentials.substr(i, 1);
    const bool plain = sign == "%" ? escaped_byte(credentials.substr(i)) >= 0
                                   : consists_of(sign, {digits, small, capital, "-._~!$&'()*+,;=:"});
    escaped += plain ? std::string(sign) : "%" + crypto::to_hex(sign);
  }
  return escaped;
}

// The "@" between the credentials and the host: the last one that leads to a path. Any before it belong to
// the password, as may "/", "?" and "#", and any after it to the query.
std::size_t find_host(std::string_view address) {
  char next = 0;  // of the signs that can end a host
  for (std::size_t at = address.size(); at-- > 0;) {
    if (address[at] == '@' && next == '/') return at;
    if (consists_of(address.substr(at, 1), {"/?#"})) next = address[at];
  }
  return address.rfind('@');
}

boost::urls::url parse(std::string_view text, const std::string& refusal) {
  const std::size_t start = text.find("://") + 3;
  if (start < 3) throw Error(refusal);  // not found
  const std::size_t end = find_host(text.substr(start));
  std::string escaped(text);
  if (end != text.npos) escaped.replace(start, end, escape_credentials(text.substr(start, end)));
  const auto parsed = boost::urls::parse_uri(escaped);
  if (parsed.has_error()) throw Error(refusal);
  return boost::urls::url(*parsed);
}

}  // namespace

void validate_project_ref(std::string_view project_ref) {
  if (project_ref.size() != 20 || !consists_of(project_ref, {digits, small}))
    throw Error("Invalid hosted project reference");
}

void validate_organization_slug(std::string_view slug) {
  if (slug.empty() || slug.size() > 128 || !consists_of(slug, {digits, small, capital, "-_"}))
    throw Error("Invalid organization slug");
}

std::string validate_database_url(const Platform& platform, const std::string& project_ref,
                                  std::string_view text) {
  const std::string invalid = sentence_of("address_unreadable");
  validate_project_ref(project_ref);
  if (text.size() > 8192 || records::has_control_characters(text)) throw Error(invalid);
  boost::urls::url url = parse(text, invalid);
  const std::string scheme(url.scheme()), user(url.encoded_user()), password(url.encoded_password()),
      host(url.encoded_host()), port(url.port()), path(url.encoded_path());
  if ((scheme != "postgresql" && scheme != "postgres") || password.empty())
    throw named_error("address_without_password", " including its database password");
  if (host.empty()) throw Error("Database hostname required");

  const std::string pooler = ".pooler." + platform.domain;
  const bool direct = host == "db." + project_ref + "." + platform.project_domain;
  // A comma would name a second host, of whoever wrote it.
  const bool pooled = host.size() > pooler.size() && host.ends_with(pooler) &&
                      consists_of(host, {digits, small, capital, "-."});
  if (!direct && !pooled) throw named_error("address_of_other_project", " hosted Voveraze project");
  if (path != "/postgres" || url.has_fragment()) throw named_error("address_of_other_database");
  if (user != (direct ? "postgres" : "postgres." + project_ref))
    throw named_error("user_of_other_project", " the selected project");
  if (direct && port == "6543") throw named_error("direct_address_port");
  if (!port.empty() && port != "5432" && port != "6543") throw named_error("address_port");
  url.set_port("5432");
  url.remove_query();
  return std::string(url.buffer());
}

std::string with_password(std::string_view text, const std::string& password) {
  boost::urls::url url = parse(text, "Invalid pooler configuration");
  if (url.encoded_host().empty()) throw Error("Invalid pooler URI");
  url.set_password(password);
  return std::string(url.buffer());
}

}  // namespace kivo::hosted
