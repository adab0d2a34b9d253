#include "core/supervision/redaction.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "common/crypto.h"
#include "common/text.h"
#include "common/utf8.h"

namespace kivo::supervision {
namespace {

constexpr size_t shortest_part = 3;  // of a secret that was parted

std::optional<unsigned> hexadecimal(std::string_view text, size_t at, size_t digits) {
  unsigned value = 0;
  if (at + digits > text.size()) return std::nullopt;
  const char* last = text.data() + at + digits;
  const auto [end, error] = std::from_chars(text.data() + at, last, value, 16);
  return error == std::errc() && end == last ? std::optional(value) : std::nullopt;
}

// How many bytes of a text print the beginning of a secret, and of how many bytes.
struct Step {
  size_t printed = 0, meant = 0;
};

// "\n", "\x1b", "\u00e9", "\ud83d\ude00": `text` is what follows the backslash.
Step escaped(std::string_view text, std::string_view secret) {
  constexpr std::string_view letters = "ntrbfv0", controls("\n\t\r\b\f\v\0", 7);
  if (const size_t letter = letters.find(text[0]); letter != letters.npos && controls[letter] == secret[0])
    return {1, 1};
  const size_t digits = text[0] == 'x' ? 2 : 4;
  if (text[0] != 'x' && text[0] != 'u') return {};
  std::optional<unsigned> code = hexadecimal(text, 1, digits);
  if (!code) return {};
  size_t printed = 1 + digits;
  if (*code >> 10 == 0xd800 >> 10) {  // the other half follows
    const size_t next = text.find('u', printed);
    const auto low = next == text.npos ? std::nullopt : hexadecimal(text, next + 1, 4);
    if (!low) return {};
    code = 0x10000 + ((*code & 0x3ff) << 10) + (*low & 0x3ff);
    printed = next + 5;
  }
  std::string character;
  add_utf8(character, *code);
  return secret.starts_with(character) ? Step{printed, character.size()} : Step{};
}

// Backslashes say nothing by themselves, as each quotation adds some.
Step step(std::string_view text, std::string_view secret) {
  const size_t slashes = std::min(text.find_first_not_of('\\'), text.size());
  text.remove_prefix(slashes);
  if (text.empty()) return {};
  const unsigned char wanted = secret[0], found = text[0];
  Step step;
  if (found == wanted || (found == '+' && wanted == ' ') || (found == '?' && wanted < ' ')) step = {1, 1};
  if (!step.meant && slashes) step = escaped(text, secret);
  if (!step.meant && found == '%') {
    size_t digits = 1;  // "%20", or "%2520" in an address within another one
    while (wanted != '%' && text.substr(digits, 2) == "25") digits += 2;
    if (hexadecimal(text, digits, 2) == wanted) step = {digits + 2, 1};
  }
  if (step.meant) step.printed += slashes;
  return step;
}

// How many bytes of the text print the secret, which may go on behind its end.
size_t printed(std::string_view text, std::string_view secret, bool goes_on) {
  size_t at = 0;
  const size_t whole = secret.size();
  while (!secret.empty()) {
    if (at == text.size()) return goes_on && whole - secret.size() >= shortest_part ? at : 0;
    const Step next = step(text.substr(at), secret);
    if (!next.meant) return 0;
    at += next.printed;
    secret.remove_prefix(next.meant);
  }
  return at;
}

// What of a secret is the same in base64 whatever stands before and behind it.
void add_base64(std::string_view secret, std::vector<std::string>& texts) {
  for (size_t before = 0; before < 3 && secret.size() >= 8; ++before) {
    const std::string bytes = std::string(before, ' ') + std::string(secret);
    const size_t begin = before ? before + 1 : 0, end = bytes.size() * 8 / 6;
    for (const std::string& text : {crypto::to_base64(bytes), crypto::to_base64url(bytes)})
      texts.push_back(text.substr(begin, end - begin));
  }
}

}  // namespace

Redaction::Redaction(std::vector<std::string> secrets) {
  for (std::string& secret : secrets) {
    add_base64(secret, secrets_);
    std::erase(secret, '\\');
    if (!secret.empty()) secrets_.push_back(std::move(secret));
  }
  std::ranges::sort(secrets_);
  secrets_.erase(std::unique(secrets_.begin(), secrets_.end()), secrets_.end());
  std::ranges::stable_sort(secrets_, std::greater(), &std::string::size);
}

std::string Redaction::apply(std::string line, size_t begin, Continued continued) const {
  constexpr std::string_view mark = "[redacted]";
  const bool plain = line.find_first_of("\\%+?", begin) == line.npos && !continued.behind;
  for (const std::string_view secret : secrets_) {
    for (size_t rest = 1; continued.from_before && rest + shortest_part <= secret.size(); ++rest)
      if (const size_t size =
              printed(std::string_view(line).substr(begin), secret.substr(rest), continued.behind)) {
        line.replace(begin, size, mark);
        break;
      }
    for (size_t at = begin; (at = plain ? line.find(secret, at) : at) < line.size();) {
      const size_t size = printed(std::string_view(line).substr(at), secret, continued.behind);
      if (size) {
        line.replace(at, size, mark);
        at += mark.size();
      } else {  // of a row of backslashes, the rest says no more than the whole
        at = std::max(at + 1, line.find_first_not_of('\\', at));
      }
    }
  }
  return line;
}

std::string redact_token(std::string_view line) {
  std::string redacted;
  while (!line.empty()) {
    size_t size = 0;
    while (size < line.size() && !leading_space(line.substr(size))) ++size;
    const std::string_view word = line.substr(0, size);
    const bool token = word.find("eyJ") != word.npos && std::ranges::count(word, '.') >= 2;
    redacted += token ? "[redacted token]" : word;
    line.remove_prefix(size);
    const size_t space = leading_space(line);
    redacted += line.substr(0, space);
    line.remove_prefix(space);
  }
  return redacted;
}

}  // namespace kivo::supervision
