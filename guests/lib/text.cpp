#include "guests/lib/text.h"

#include <algorithm>

namespace kivo::guests {
namespace {

int hex_digit(char digit) {
  if (digit >= '0' && digit <= '9') return digit - '0';
  const char letter = char(digit | 32);
  return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

char lower(char letter) { return letter >= 'A' && letter <= 'Z' ? char(letter | 32) : letter; }

bool is_plain(char byte) {
  return (lower(byte) >= 'a' && lower(byte) <= 'z') || (byte >= '0' && byte <= '9') ||
         std::string_view("-._~").find(byte) != std::string_view::npos;
}

}  // namespace

bool is_utf8(std::string_view text) {
  for (size_t at = 0; at < text.size();) {
    const unsigned char first = text[at++];
    if (first < 0x80) continue;
    const int more = first >= 0xf0 ? 3 : first >= 0xe0 ? 2 : 1;
    if (first < 0xc2 || first > 0xf4 || text.size() - at < size_t(more)) return false;
    std::uint32_t code = first & (0x3f >> more);
    for (int i = 0; i < more; ++i) {
      const unsigned char next = text[at++];
      if ((next & 0xc0) != 0x80) return false;
      code = code << 6 | (next & 0x3f);
    }
    static constexpr std::uint32_t least[] = {0, 0x80, 0x800, 0x10000};
    if (code < least[more] || code > 0x10ffff || (code >= 0xd800 && code < 0xe000)) return false;
  }
  return true;
}

bool same_letters(std::string_view one, std::string_view other) {
  return std::equal(one.begin(), one.end(), other.begin(), other.end(),
                    [](char a, char b) { return lower(a) == lower(b); });
}

std::string lower_case(std::string_view text) {
  std::string result(text);
  std::transform(result.begin(), result.end(), result.begin(), lower);
  return result;
}

std::string_view trim(std::string_view text) {
  const size_t begin = text.find_first_not_of(" \t");
  if (begin == text.npos) return {};
  return text.substr(begin, text.find_last_not_of(" \t") + 1 - begin);
}

std::optional<std::int64_t> whole_number(std::string_view text, std::int64_t most) {
  if (text.empty()) return {};
  std::int64_t number = 0;
  for (char digit : text) {
    if (digit < '0' || digit > '9') return {};
    if (number > (most - (digit - '0')) / 10) return {};
    number = number * 10 + (digit - '0');
  }
  return number;
}

std::string_view cut(std::string_view& text, char end) {
  const size_t at = std::min(text.find(end), text.size());
  const std::string_view before = text.substr(0, at);
  text.remove_prefix(std::min(at + 1, text.size()));
  return before;
}

std::optional<std::string> percent_decoded(std::string_view text, bool plus_is_space) {
  std::string decoded;
  decoded.reserve(text.size());
  for (size_t at = 0; at < text.size(); ++at) {
    char byte = text[at] == '+' && plus_is_space ? ' ' : text[at];
    if (byte == '%') {
      const int high = at + 2 < text.size() ? hex_digit(text[at + 1]) : -1,
                low = high < 0 ? -1 : hex_digit(text[at + 2]);
      if (low < 0) return {};
      byte = char(high << 4 | low);
      at += 2;
    }
    if (!byte) return {};
    decoded += byte;
  }
  if (!is_utf8(decoded)) return {};
  return decoded;
}

std::string percent_encoded(std::string_view text, std::string_view kept) {
  static constexpr char digits[] = "0123456789ABCDEF";
  std::string encoded;
  for (char byte : text) {
    if (is_plain(byte) || kept.find(byte) != kept.npos)
      encoded += byte;
    else
      encoded += {'%', digits[std::uint8_t(byte) >> 4], digits[byte & 15]};
  }
  return encoded;
}

std::optional<std::vector<Parameter>> read_parameters(std::string_view query) {
  std::vector<Parameter> parameters;
  while (!query.empty()) {
    std::string_view value = cut(query, '&');
    if (value.empty()) continue;
    const std::string_view name = cut(value, '=');
    auto decoded_name = percent_decoded(name, true), decoded_value = percent_decoded(value, true);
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
  Url url{.scheme = lower_case(text.substr(0, begin))};
  text.remove_prefix(begin + 3);
  const size_t end = std::min(text.find_first_of("/?#"), text.size());
  std::string_view authority = text.substr(0, end), target = text.substr(end);
  target = target.substr(0, target.find('#'));
  url.target = (target.starts_with('/') ? "" : "/") + std::string(target);

  if (const size_t at = authority.rfind('@'); at != authority.npos) {
    std::string_view password = authority.substr(0, at);
    auto user = percent_decoded(cut(password, ':')), secret = percent_decoded(password);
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
    auto host = percent_decoded(cut(authority, ':'));
    if (!host || host->find_first_of("/@?#:[]") != host->npos) return {};
    url.host = lower_case(*host);
  }
  if (url.scheme.empty() || url.host.empty()) return {};
  if (authority.empty()) return url;
  const auto port = whole_number(authority, 65535);
  if (!port || !*port) return {};
  url.port = int(*port);
  return url;
}

}  // namespace kivo::guests
