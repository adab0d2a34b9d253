#include "guests/auth/one_time_code.h"

#include "guests/lib/crypto.h"

namespace kivo::guests::auth {

constexpr std::string_view letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

std::string to_base32(std::string_view bytes) {
  std::string text;
  unsigned bits = 0, count = 0;
  for (const unsigned char byte : bytes) {
    bits = bits << 8 | byte;
    for (count += 8; count >= 5; count -= 5) text += letters[bits >> (count - 5) & 31];
  }
  if (count) text += letters[bits << (5 - count) & 31];
  return text;
}

std::string from_base32(std::string_view text) {
  std::string bytes;
  unsigned bits = 0, count = 0;
  for (const char letter : text) {
    const size_t value = letters.find(letter);
    if (value == letters.npos) break;
    bits = bits << 5 | unsigned(value);
    if ((count += 5) >= 8) bytes += char(bits >> (count -= 8) & 255);
  }
  return bytes;
}

std::string code_at(std::string_view secret, std::int64_t step) {
  std::string counter(8, '\0');
  for (int at = 7; at >= 0; --at, step >>= 8) counter[size_t(at)] = char(step & 255);
  const std::string mac = hmac(HashKind::sha1, from_base32(secret), counter);
  auto byte = [&](size_t at) { return std::uint32_t(static_cast<unsigned char>(mac[at])); };
  const size_t at = byte(19) & 15;
  const std::uint32_t number =
      ((byte(at) & 127) << 24 | byte(at + 1) << 16 | byte(at + 2) << 8 | byte(at + 3)) % 1000000;
  const std::string code = std::to_string(number);
  return std::string(6 - code.size(), '0') + code;
}

std::int64_t find_step(std::string_view secret, std::string_view code, std::int64_t seconds,
                       std::int64_t last) {
  const std::int64_t now = seconds / 30;
  for (const std::int64_t step : {now, now - 1, now + 1})
    if (step > last && same_secret(code_at(secret, step), code)) return step;
  return 0;
}

}  // namespace kivo::guests::auth
