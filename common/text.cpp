#include "common/text.h"

#include <algorithm>
#include <cstdint>

namespace kivo {
namespace {

char lower(char letter) { return letter >= 'A' && letter <= 'Z' ? char(letter | 32) : letter; }

int hex_digit(char digit) {
  if (digit >= '0' && digit <= '9') return digit - '0';
  const char letter = lower(digit);
  return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

bool goes_on(char byte) { return (byte & 0xc0) == 0x80; }  // what a byte before began, in UTF-8

bool is_plain(char byte) {
  return (lower(byte) >= 'a' && lower(byte) <= 'z') || (byte >= '0' && byte <= '9');
}

}  // namespace

std::string_view cut(std::string_view& text, char end) {
  const size_t at = std::min(text.find(end), text.size());
  const std::string_view before = text.substr(0, at);
  text.remove_prefix(std::min(at + 1, text.size()));
  return before;
}

std::vector<std::string_view> split(std::string_view text, char mark) {
  std::vector<std::string_view> parts;
  for (size_t at; (at = text.find(mark)) != text.npos; text.remove_prefix(at + 1))
    parts.push_back(text.substr(0, at));
  parts.push_back(text);
  return parts;
}

bool is_plain_path(std::string_view path) {
  return path.find('\0') == path.npos && std::ranges::none_of(split(path, '/'), [](std::string_view part) {
           return part.empty() || part == "." || part == "..";
         });
}

std::string_view trim_blanks(std::string_view text) {
  const size_t begin = text.find_first_not_of(" \t");
  if (begin == text.npos) return {};
  return text.substr(begin, text.find_last_not_of(" \t") + 1 - begin);
}

bool same_letters(std::string_view one, std::string_view other) {
  return std::equal(one.begin(), one.end(), other.begin(), other.end(),
                    [](char a, char b) { return lower(a) == lower(b); });
}

std::string lower_ascii(std::string_view text) {
  std::string result(text);
  std::transform(result.begin(), result.end(), result.begin(), lower);
  return result;
}

bool is_utf8(std::string_view text) {
  for (size_t at = 0; at < text.size();) {
    const unsigned char first = text[at++];
    if (first < 0x80) continue;
    const int more = first >= 0xf0 ? 3 : first >= 0xe0 ? 2 : 1;
    if (first < 0xc2 || first > 0xf4 || text.size() - at < size_t(more)) return false;
    std::uint32_t code = first & (0x3f >> more);
    for (int i = 0; i < more; ++i) {
      const char next = text[at++];
      if (!goes_on(next)) return false;
      code = code << 6 | (next & 0x3f);
    }
    static constexpr std::uint32_t least[] = {0, 0x80, 0x800, 0x10000};
    if (code < least[more] || code > 0x10ffff || (code >= 0xd800 && code < 0xe000)) return false;
  }
  return true;
}

bool starts_character(std::string_view text, size_t at) {
  return at == 0 || at >= text.size() || !goes_on(text[at]);
}

size_t count_characters(std::string_view text) {
  return text.size() - size_t(std::ranges::count_if(text, goes_on));
}

void add_utf8(std::string& text, std::uint32_t code) {
  if (code < 0x80) {
    text += char(code);
    return;
  }
  int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
  text += char(0xf0 << (3 - more) | code >> 6 * more);
  while (more--) text += char(0x80 | (code >> 6 * more & 0x3f));
}

int escaped_byte(std::string_view text) {
  const int high = text.size() < 3 ? -1 : hex_digit(text[1]), low = high < 0 ? -1 : hex_digit(text[2]);
  return low < 0 ? -1 : high << 4 | low;
}

std::optional<std::string> percent_decode(std::string_view text) {
  std::string decoded;
  decoded.reserve(text.size());
  for (size_t at = 0; at < text.size(); ++at) {
    if (text[at] != '%') {
      decoded += text[at];
      continue;
    }
    const int byte = escaped_byte(text.substr(at));
    if (byte < 0) return std::nullopt;
    decoded += char(byte);
    at += 2;
  }
  return decoded;
}

std::string percent_encode(std::string_view text, std::string_view kept) {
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

}  // namespace kivo
