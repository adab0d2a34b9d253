#include "guests/lib/text.h"

#include <algorithm>

#include "common/numbers.h"

namespace kivo::guests {

std::optional<std::int64_t> whole_number(std::string_view text, std::int64_t most) {
  const auto number = read_number<std::uint64_t>(text);
  return number && *number <= std::uint64_t(most) ? std::optional(std::int64_t(*number)) : std::nullopt;
}

bool is_among(std::string_view name, std::string_view words) {
  while (!words.empty())
    if (cut(words, ' ') == name) return true;
  return false;
}

std::optional<std::string> decoded_text(std::string_view text, bool plus_is_space) {
  std::string escaped(text);
  if (plus_is_space) std::replace(escaped.begin(), escaped.end(), '+', ' ');
  auto decoded = percent_decode(escaped);
  if (!decoded || decoded->find('\0') != decoded->npos || !is_utf8(*decoded)) return {};
  return decoded;
}

std::optional<std::vector<Parameter>> read_parameters(std::string_view query) {
  std::vector<Parameter> parameters;
  while (!query.empty()) {
    std::string_view value = cut(query, '&');
    if (value.empty()) continue;
    const std::string_view name = cut(value, '=');
    auto decoded_name = decoded_text(name, true), decoded_value = decoded_text(value, true);
    if (!decoded_name || !decoded_value) return {};
    parameters.push_back({std::move(*decoded_name), std::move(*decoded_value)});
  }
  return parameters;
}

const std::string* find(const std::vector<Parameter>& parameters, std::string_view name) {
  for (const Parameter& one : parameters)
    if (one.name == name) return &one.value;
  return nullptr;
}

std::optional<Url> read_url(std::string_view text) {
  const size_t begin = text.find("://");
  if (begin == text.npos || text.find_first_of(" \t\r\n\\") != text.npos) return {};
  Url url{.scheme = lower_ascii(text.substr(0, begin))};
  text.remove_prefix(begin + 3);
  const size_t end = std::min(text.find_first_of("/?#"), text.size());
  std::string_view authority = text.substr(0, end), target = text.substr(end);
  target = target.substr(0, target.find('#'));
  url.target = (target.starts_with('/') ? "" : "/") + std::string(target);

  if (const size_t at = authority.rfind('@'); at != authority.npos) {
    std::string_view password = authority.substr(0, at);
    auto user = decoded_text(cut(password, ':')), secret = decoded_text(password);
    if (!user || !secret) return {};
    url.user = *user;
    url.password = *secret;
    authority.remove_prefix(at + 1);
  }
  if (authority.starts_with('[')) {
    authority.remove_prefix(1);
    url.host = cut(authority, ']');
    if (!authority.empty() && authority[0] != ':') return {};
    authority.remove_prefix(!authority.empty());
  } else {
    auto host = decoded_text(cut(authority, ':'));
    if (!host || host->find_first_of("/@?#:[]") != host->npos) return {};
    url.host = lower_ascii(*host);
  }
  if (url.scheme.empty() || url.host.empty()) return {};
  if (authority.empty()) return url;
  const auto port = whole_number(authority, 65535);
  if (!port || !*port) return {};
  url.port = int(*port);
  return url;
}

}  // namespace kivo::guests
