#include "guests/lib/crypto.h"

#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

namespace kivo::guests {
namespace {

using std::rotl, std::rotr;
using State = std::array<std::uint32_t, 8>;

constexpr std::uint32_t sha256_constants[64] = {
    0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
    0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
    0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
    0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
    0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
    0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
    0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
    0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};

constexpr std::uint32_t md5_constants[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};

void take_sha256(State& state, const std::uint32_t* block) {
  std::uint32_t words[64];
  std::memcpy(words, block, 64);
  for (int i = 16; i < 64; ++i) {
    const std::uint32_t a = words[i - 15], b = words[i - 2];
    words[i] = words[i - 16] + words[i - 7] + (rotr(a, 7) ^ rotr(a, 18) ^ a >> 3) +
               (rotr(b, 17) ^ rotr(b, 19) ^ b >> 10);
  }
  auto [a, b, c, d, e, f, g, h] = state;
  for (int i = 0; i < 64; ++i) {
    const std::uint32_t one =
        h + (rotr(e, 6) ^ rotr(e, 11) ^ rotr(e, 25)) + ((e & f) ^ (~e & g)) + sha256_constants[i] + words[i];
    const std::uint32_t two = (rotr(a, 2) ^ rotr(a, 13) ^ rotr(a, 22)) + ((a & b) ^ (a & c) ^ (b & c));
    h = g, g = f, f = e, e = d + one, d = c, c = b, b = a, a = one + two;
  }
  const State added = {a, b, c, d, e, f, g, h};
  for (int i = 0; i < 8; ++i) state[i] += added[i];
}

void take_sha1(State& state, const std::uint32_t* block) {
  std::uint32_t words[80];
  std::memcpy(words, block, 64);
  for (int i = 16; i < 80; ++i)
    words[i] = rotl(words[i - 3] ^ words[i - 8] ^ words[i - 14] ^ words[i - 16], 1);
  std::uint32_t a = state[0], b = state[1], c = state[2], d = state[3], e = state[4];
  for (int i = 0; i < 80; ++i) {
    static constexpr std::uint32_t constants[] = {0x5a827999, 0x6ed9eba1, 0x8f1bbcdc, 0xca62c1d6};
    const std::uint32_t mixed = i < 20              ? (b & c) | (~b & d)
                                : i >= 40 && i < 60 ? (b & c) | (b & d) | (c & d)
                                                    : b ^ c ^ d;
    const std::uint32_t next = rotl(a, 5) + mixed + e + constants[i / 20] + words[i];
    e = d, d = c, c = rotl(b, 30), b = a, a = next;
  }
  const std::uint32_t added[] = {a, b, c, d, e};
  for (int i = 0; i < 5; ++i) state[i] += added[i];
}

void take_md5(State& state, const std::uint32_t* words) {
  std::uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
  for (int i = 0; i < 64; ++i) {
    static constexpr int turns[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
    const int round = i / 16;
    const std::uint32_t mixed = round == 0   ? (b & c) | (~b & d)
                                : round == 1 ? (d & b) | (~d & c)
                                : round == 2 ? b ^ c ^ d
                                             : c ^ (b | ~d);
    static constexpr int steps[] = {1, 5, 3, 7}, begins[] = {0, 1, 5, 0};
    const std::uint32_t word = words[(i * steps[round] + begins[round]) % 16];
    const std::uint32_t next = b + rotl(a + mixed + md5_constants[i] + word, turns[round][i % 4]);
    a = d, d = c, c = b, b = next;
  }
  const std::uint32_t added[] = {a, b, c, d};
  for (int i = 0; i < 4; ++i) state[i] += added[i];
}

}  // namespace

Hash::Hash(HashKind kind) : kind_(kind) {
  state_ = kind == HashKind::sha256 ? State{0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                            0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19}
                                    : State{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0};
}

void Hash::take_block(const std::uint8_t* block) {
  std::uint32_t words[16];
  std::memcpy(words, block, sizeof words);  // both the guests and this machine begin with the lowest byte
  if (kind_ != HashKind::md5)
    for (std::uint32_t& word : words) word = __builtin_bswap32(word);
  (kind_ == HashKind::md5 ? take_md5 : kind_ == HashKind::sha1 ? take_sha1 : take_sha256)(state_, words);
}

void Hash::add(std::string_view bytes) {
  const size_t used = size_ % 64;
  size_ += bytes.size();
  if (used) {
    const size_t count = std::min(64 - used, bytes.size());
    std::memcpy(block_.data() + used, bytes.data(), count);
    bytes.remove_prefix(count);
    if (used + count < 64) return;
    take_block(block_.data());
  }
  for (; bytes.size() >= 64; bytes.remove_prefix(64))
    take_block(reinterpret_cast<const std::uint8_t*>(bytes.data()));
  if (!bytes.empty()) std::memcpy(block_.data(), bytes.data(), bytes.size());
}

std::string Hash::end() {
  std::string last(1 + (119 - size_ % 64) % 64, '\0');
  last[0] = '\x80';
  const std::uint64_t bits = size_ * 8;
  for (int i = 0; i < 8; ++i) last += char(bits >> (kind_ == HashKind::md5 ? 8 * i : 56 - 8 * i));
  add(last);
  std::string result;
  const int words = kind_ == HashKind::md5 ? 4 : kind_ == HashKind::sha1 ? 5 : 8;
  for (int i = 0; i < words * 4; ++i)
    result += char(state_[i / 4] >> (kind_ == HashKind::md5 ? i % 4 * 8 : 24 - i % 4 * 8));
  return result;
}

std::string hash(HashKind kind, std::string_view bytes) {
  Hash made(kind);
  made.add(bytes);
  return made.end();
}

namespace {

// A key that signs many messages.
class Signer {
 public:
  Signer(HashKind kind, std::string_view key) : inner_(kind), outer_(kind) {
    std::string block(key.size() > 64 ? hash(kind, key) : key);
    block.resize(64);
    for (char& byte : block) byte ^= 0x36;
    inner_.add(block);
    for (char& byte : block) byte ^= 0x36 ^ 0x5c;
    outer_.add(block);
  }
  std::string sign(std::string_view bytes) const {
    Hash inner = inner_, outer = outer_;
    inner.add(bytes);
    outer.add(inner.end());
    return outer.end();
  }

 private:
  Hash inner_, outer_;
};

}  // namespace

std::string hmac(HashKind kind, std::string_view key, std::string_view bytes) {
  return Signer(kind, key).sign(bytes);
}

std::string stretch(std::string_view password, std::string_view salt, int rounds) {
  const Signer signer(HashKind::sha256, password);
  std::string last = signer.sign(std::string(salt) + std::string("\0\0\0\1", 4)), key = last;
  while (--rounds > 0) {
    last = signer.sign(last);
    for (size_t i = 0; i < key.size(); ++i) key[i] ^= last[i];
  }
  return key;
}

bool same_secret(std::string_view one, std::string_view other) {
  if (one.size() != other.size()) return false;
  volatile char difference = 0;
  for (size_t i = 0; i < one.size(); ++i) difference = char(difference | (one[i] ^ other[i]));
  return !difference;
}

std::string to_hex(std::string_view bytes) {
  static constexpr char digits[] = "0123456789abcdef";
  std::string text;
  for (char byte : bytes) text += {digits[std::uint8_t(byte) >> 4], digits[byte & 15]};
  return text;
}

namespace {

constexpr std::string_view alphabets[] = {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/",
                                          "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_"};

}  // namespace

std::string to_base64(std::string_view bytes, Base64 kind) {
  const std::string_view alphabet = alphabets[int(kind)];
  std::string text;
  text.reserve(bytes.size() * 4 / 3 + 4);
  for (; !bytes.empty(); bytes.remove_prefix(std::min<size_t>(3, bytes.size()))) {
    std::uint32_t group = 0;
    const size_t count = std::min<size_t>(3, bytes.size());
    for (size_t i = 0; i < 3; ++i) group = group << 8 | (i < count ? std::uint8_t(bytes[i]) : 0);
    for (size_t i = 0; i <= count; ++i) text += alphabet[group >> (18 - 6 * i) & 63];
    if (kind == Base64::usual) text.append(3 - count, '=');
  }
  return text;
}

std::optional<std::string> from_base64(std::string_view text, Base64 kind) {
  if (kind == Base64::usual) {
    if (text.size() % 4) return {};
    for (int i = 0; i < 2 && text.ends_with('='); ++i) text.remove_suffix(1);
  }
  if (text.size() % 4 == 1) return {};
  std::string bytes;
  bytes.reserve(text.size() * 3 / 4);
  std::uint32_t bits = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const char digit = text[i];
    int value = -1;
    if (digit >= 'A' && digit <= 'Z')
      value = digit - 'A';
    else if (digit >= 'a' && digit <= 'z')
      value = digit - 'a' + 26;
    else if (digit >= '0' && digit <= '9')
      value = digit - '0' + 52;
    else if (digit == alphabets[int(kind)][62])
      value = 62;
    else if (digit == alphabets[int(kind)][63])
      value = 63;
    if (value < 0) return {};
    bits = bits << 6 | std::uint32_t(value);
    if (i % 4) bytes += char(bits >> (6 - 2 * (i % 4)));
  }
  return bytes;
}

std::string random_bytes(size_t size) {
  std::string bytes(size, '\0');
  for (size_t at = 0; at < size; at += 256)
    if (getentropy(bytes.data() + at, std::min<size_t>(256, size - at))) std::abort();
  return bytes;
}

std::string random_name() { return to_hex(random_bytes(16)); }

std::string random_uuid() {
  std::string bytes = random_bytes(16);
  bytes[6] = char((bytes[6] & 0x0f) | 0x40);
  bytes[8] = char((bytes[8] & 0x3f) | 0x80);
  std::string text = to_hex(bytes);
  for (int place : {20, 16, 12, 8}) text.insert(place, "-");
  return text;
}

}  // namespace kivo::guests
