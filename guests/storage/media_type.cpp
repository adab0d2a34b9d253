#include "guests/storage/media_type.h"

#include <algorithm>

#include "common/text.h"

namespace kivo::guests::storage {
namespace {

bool consists_of(std::string_view text, std::string_view signs) {
  return !text.empty() && std::ranges::all_of(text, [signs](unsigned char c) {
    return std::isalnum(c) || signs.find(char(c)) != signs.npos;
  });
}
bool is_type_name(std::string_view text) { return consists_of(text, "!#$&-^_.+"); }
bool is_word(std::string_view text) { return consists_of(text, "!#$%&'*+-.^_`|~"); }

// The value in front, which is taken off with the semicolon behind it. In quotes, that doesn't end it.
std::string_view cut_value(std::string_view& text) {
  if (!text.starts_with('"')) return trim_blanks(cut(text, ';'));
  text.remove_prefix(1);
  const std::string_view value = cut(text, '"');
  cut(text, ';');
  return value;
}

}  // namespace

std::optional<std::string> read_media_type(std::string_view text) {
  std::string_view name = trim_blanks(cut(text, ';'));
  std::string type = lower_ascii(name);
  if (!is_type_name(cut(name, '/')) || !is_type_name(name)) return {};
  while (!text.empty()) {
    const size_t end = text.find_first_of(";=");
    const std::string_view parameter = trim_blanks(text.substr(0, end));
    text.remove_prefix(end == text.npos ? text.size() : end + 1);
    if (end == text.npos || text.data()[-1] == ';') continue;
    const std::string_view value = cut_value(text);
    const bool fits =
        std::ranges::all_of(value, [](char c) { return c >= ' ' && c <= '~' && c != '"' && c != '\\'; });
    if (!is_word(parameter) || !fits) continue;
    const std::string quote = is_word(value) ? "" : "\"";
    type += "; " + lower_ascii(parameter) + "=" + quote + std::string(value) + quote;
  }
  return type;
}

}  // namespace kivo::guests::storage
