/*
 * Reads and writes form values and looks for dot segments in paths, decoding only after the text
 * has been split.
 */
#include "common/http/url.h"

#include <algorithm>

#include "common/text.h"

namespace kivo::http {

namespace {

std::string form_decode(std::string_view text) {
  std::string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const int byte = text[i] == '%' ? escaped_byte(text.substr(i)) : -1;
    // A % without a valid escape stays as it is.
    result += byte >= 0 ? static_cast<char>(byte) : text[i] == '+' ? ' ' : text[i];
    if (byte >= 0) i += 2;
  }
  return result;
}

}  // namespace

std::string form_encode(std::string_view text) {
  std::string result = percent_encode(text, " *-._");
  // A real + has been escaped by now, so only spaces become one.
  std::replace(result.begin(), result.end(), ' ', '+');
  return result;
}

std::vector<std::pair<std::string, std::string>> form_values(std::string_view form) {
  std::vector<std::pair<std::string, std::string>> values;
  while (!form.empty()) {
    std::string_view value = cut(form, '&');
    if (value.empty()) continue;
    // Cut before decoding, so an escaped & or = stays within its value.
    std::string name = form_decode(cut(value, '='));
    values.emplace_back(std::move(name), form_decode(value));
  }
  return values;
}

std::optional<std::string> form_value(std::string_view form, std::string_view key) {
  // Of several values with the same name the first wins.
  for (auto& [name, value] : form_values(form))
    if (name == key) return std::move(value);
  return std::nullopt;
}

bool has_dot_segment(std::string_view path) {
  if (path.find_first_of(".%") == path.npos) return false;
  // The added slashes let a path that is just ".." match "/../", and decoding finds "%2e%2e" as
  // well.
  const std::string decoded = "/" + form_decode(path) + "/";
  return decoded.find("/./") != decoded.npos || decoded.find("/../") != decoded.npos;
}

}  // namespace kivo::http
