#include "core/records/rules.h"

#include <algorithm>
#include <boost/url.hpp>
#include <charconv>

#include "common/failures.h"
#include "common/ids.h"
#include "common/password.h"
#include "common/text.h"
#include "common/utf8.h"

namespace kivo::records {
namespace {

// A URL's parts in the form that browsers give them: lower-case host, no usual port.
struct Address {
  std::string origin;
  std::string rest;   // path and query, perhaps empty
  bool plain = true;  // neither credentials nor fragment
};

// Nothing for what isn't a URL; an empty origin for another scheme than HTTP.
std::optional<Address> parse_address(std::string_view text) {
  auto parsed = boost::urls::parse_uri(trim(text));
  if (parsed.has_error()) return {};
  boost::urls::url url = *parsed;
  url.normalize_scheme();
  Address address{.plain = !url.has_userinfo() && !url.has_fragment()};
  if (url.scheme() != "http" && url.scheme() != "https") return address;

  url.normalize_authority();
  std::string host(url.encoded_host());
  std::string_view port = url.port();
  unsigned number = 0;
  auto [end, error] = std::from_chars(port.data(), port.data() + port.size(), number);
  if (host.empty() || host.find('%') != host.npos ||
      (!port.empty() && (error != std::errc() || number > 65535)))
    return {};
  address.origin = std::string(url.scheme()) + "://" + host;
  if (!port.empty() && number != (url.scheme() == "http" ? 80u : 443u))
    address.origin += ":" + std::to_string(number);
  address.rest = std::string(url.encoded_path());
  if (url.has_query()) address.rest += "?" + std::string(url.encoded_query());
  return address;
}

std::string validate_name(std::string_view name, const char* wrong_size, const char* wrong_characters) {
  std::string_view trimmed = trim(name);
  if (trimmed.empty() || count_characters(name) > 80) throw Error(wrong_size);
  if (has_control_characters(name)) throw Error(wrong_characters);
  return std::string(trimmed);
}

}  // namespace

std::string new_id() {
  std::string id = new_uuid();
  std::erase(id, '-');
  return id;
}

bool is_id(std::string_view text) {
  return text.size() == 32 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

void validate_id(std::string_view text) {
  if (!is_id(text)) throw Error("Invalid project identifier");
}

std::string hostname_of(std::string_view project) { return "p-" + std::string(project) + ".localhost"; }

bool has_control_characters(std::string_view text) {
  for (size_t i = 0; i < text.size(); i++) {
    unsigned char byte = text[i], next = i + 1 < text.size() ? text[i + 1] : 0;
    if (byte < 0x20 || byte == 0x7f || (byte == 0xc2 && next >= 0x80 && next < 0xa0)) return true;
  }
  return false;
}

std::string validate_name(std::string_view name) {
  return validate_name(name, "Use a project name between 1 and 80 characters",
                       "Project names cannot contain control characters");
}

std::string validate_organization_name(std::string_view name) {
  return validate_name(name, "Use an organization name between 1 and 80 characters",
                       "Organization names cannot contain control characters");
}

std::string validate_password(const std::string& password) {
  if (password.size() < 12 || password.size() > 256) throw named_error("password_length");
  if (has_control_characters(password)) throw named_error("password_characters");
  return prepared_password(password);
}

std::string validate_origin(std::string_view origin) {
  auto address = parse_address(origin);
  if (!address) throw named_error("wrong_origin");
  if (address->origin.empty()) throw named_error("no_origin");
  if (!address->plain || (!address->rest.empty() && address->rest != "/"))
    throw named_error("unclean_origin");
  return address->origin;
}

std::vector<std::string> validate_origins(const std::vector<std::string>& origins) {
  if (origins.size() > 32) throw named_error("too_many_origins");
  std::vector<std::string> valid;
  for (const auto& origin : origins) {
    std::string next = validate_origin(origin);
    if (std::ranges::find(valid, next) == valid.end()) valid.push_back(std::move(next));
  }
  return valid;
}

std::optional<std::string> validate_public_api(std::string_view origin) {
  if (trim(origin).empty()) return {};
  auto address = parse_address(origin);
  if (!address || !address->origin.starts_with("https:") || !address->plain ||
      (!address->rest.empty() && address->rest != "/"))
    throw named_error("public_url");
  return address->origin;
}

std::string validate_url(std::string_view url) {
  if (url.find_first_of("*,") != url.npos || has_control_characters(url)) throw named_error("inexact_url");
  // As browsers do with spaces and letters beyond ASCII, which people see there.
  auto address = parse_address(percent_encode(trim(url), "!\"#$%&'()*+,-./:;<=>?@[\\]^_`{|}~"));
  if (!address || address->origin.empty()) throw named_error("no_url");
  if (!address->plain) throw named_error("unclean_url");
  return address->origin + address->rest;
}

std::string validate_site_url(std::string_view url) {
  return within(sentence_of("site_url"), [&] { return validate_url(url); });
}

void validate_function_secret(std::string_view name, std::string_view value) {
  constexpr std::string_view reserved[] = {"PATH",    "PORT",       "HOME",
                                           "APP_DIR", "LD_PRELOAD", "LD_LIBRARY_PATH"};
  constexpr std::string_view reserved_starts[] = {"VOVERAZE_", "DENO_", "KIVO_DESKTOP_", "WORKERS_"};
  auto starts = [&](std::string_view start) { return name.starts_with(start); };
  bool letters =
      std::ranges::all_of(name, [](unsigned char c) { return c < 0x80 && (std::isalnum(c) || c == '_'); });
  if (std::ranges::count(reserved, name))
    throw named_error("secret_name", ": programs have their own use for " + std::string(name));
  if (name.empty() || name.size() > 256 || !letters || std::ranges::any_of(reserved_starts, starts))
    throw named_error("secret_name",
                      ": it has letters, digits and underscores, and doesn't begin with VOVERAZE_, DENO_, "
                      "KIVO_DESKTOP_ or WORKERS_");
  if (value.empty() || value.size() > 4096 || value.find('\0') != value.npos)
    throw Error("Secret value must contain 1–4096 bytes");
}

void validate_new_function_secret(std::string_view name, std::string_view value) {
  validate_function_secret(name, value);
  if (std::isdigit(static_cast<unsigned char>(name[0])))  // no program would find it
    throw Error("The name of a function secret can't begin with a digit");
}

std::string default_site() { return "http://localhost:3000"; }

std::vector<std::string> default_origins() {
  return {"http://localhost:3000", "http://127.0.0.1:3000", "http://localhost:5173", "http://127.0.0.1:5173"};
}

}  // namespace kivo::records
