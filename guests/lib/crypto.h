// Hashes, signatures and random names, small enough for every service. Bytes go in and out as texts.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace kivo::guests {

enum class HashKind { md5, sha1, sha256 };

// Of bytes that come piece by piece.
class Hash {
 public:
  explicit Hash(HashKind kind);
  void add(std::string_view bytes);
  std::string end();  // the hash: 16, 20 or 32 bytes

 private:
  void take_block(const std::uint8_t* block);

  const HashKind kind_;
  std::array<std::uint32_t, 8> state_;
  std::uint64_t size_ = 0;
  std::array<std::uint8_t, 64> block_;
};

std::string hash(HashKind kind, std::string_view bytes);
inline std::string sha256(std::string_view bytes) { return hash(HashKind::sha256, bytes); }

std::string hmac(HashKind kind, std::string_view key, std::string_view bytes);
inline std::string hmac_sha256(std::string_view key, std::string_view bytes) {
  return hmac(HashKind::sha256, key, bytes);
}

// A key made of a password, slow to guess (PBKDF2 with SHA-256).
std::string stretch(std::string_view password, std::string_view salt, int rounds);

// Takes as long for all contents.
bool same_secret(std::string_view one, std::string_view other);

std::string to_hex(std::string_view bytes);

// With the usual alphabet and padding, or with the one for URLs and none. Decoding refuses all else.
enum class Base64 { usual, url };
std::string to_base64(std::string_view bytes, Base64 kind = Base64::usual);
std::optional<std::string> from_base64(std::string_view text, Base64 kind = Base64::usual);

std::string random_bytes(size_t size);
std::string random_name();  // 32 hexadecimal digits that nobody can guess
std::string random_uuid();

}  // namespace kivo::guests
