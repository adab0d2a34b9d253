#include "common/http/url.h"

#include <algorithm>

namespace kivo::http {

namespace {

int hex_digit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

// The byte that "%XX" at `position` stands for, or -1.
int escaped_byte(std::string_view text, std::size_t position) {
  if (position + 2 >= text.size()) return -1;
  int high = hex_digit(text[position + 1]), low = hex_digit(text[position + 2]);
  return high < 0 || low < 0 ? -1 : high * 16 + low;
}

std::string form_decode(std::string_view text) {
  std::string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    int byte = text[i] == '%' ? escaped_byte(text, i) : -1;
    result += byte >= 0 ? static_cast<char>(byte) : text[i] == '+' ? ' ' : text[i];
    if (byte >= 0) i += 2;
  }
  return result;
}

}  // namespace

std::optional<std::string> percent_decode(std::string_view text) {
  std::string result;
  result.reserve(text.size());
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '%') {
      result += text[i];
      continue;
    }
    int byte = escaped_byte(text, i);
    if (byte < 0) return std::nullopt;
    result += static_cast<char>(byte);
    i += 2;
  }
  return result;
}

std::string form_encode(std::string_view text) {
  constexpr char digits[] = "0123456789ABCDEF";
  constexpr std::string_view plain = "*-._";
  std::string result;
  for (unsigned char c : text) {
    if ((c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
        plain.find(c) != plain.npos) {
      result += c;
    } else if (c == ' ') {
      result += '+';
    } else {
      result += {'%', digits[c >> 4], digits[c & 15]};
    }
  }
  return result;
}

std::vector<std::pair<std::string, std::string>> form_values(std::string_view form) {
  std::vector<std::pair<std::string, std::string>> values;
  while (!form.empty()) {
    std::string_view piece = form.substr(0, form.find('&'));
    form.remove_prefix(std::min(piece.size() + 1, form.size()));
    std::size_t equals = std::min(piece.find('='), piece.size());
    if (!piece.empty())
      values.emplace_back(form_decode(piece.substr(0, equals)),
                          form_decode(piece.substr(std::min(equals + 1, piece.size()))));
  }
  return values;
}

std::optional<std::string> form_value(std::string_view form, std::string_view key) {
  for (auto& [name, value] : form_values(form))
    if (name == key) return std::move(value);
  return std::nullopt;
}

bool has_dot_segment(std::string_view path) {
  if (path.find_first_of(".%") == path.npos) return false;
  const std::string decoded = "/" + form_decode(path) + "/";
  return decoded.find("/./") != decoded.npos || decoded.find("/../") != decoded.npos;
}

}  // namespace kivo::http
