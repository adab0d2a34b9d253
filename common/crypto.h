// Random bytes, digests and their texts. Byte strings are std::string.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace kivo::crypto {

// From the operating system's source, fit for keys.
std::string random_bytes(size_t count);

// 32 bytes each.
std::string sha256(std::string_view bytes);
std::string hmac_sha256(std::string_view key, std::string_view bytes);

// The digest of what comes in pieces.
class Sha256 {
 public:
  Sha256();
  ~Sha256();
  Sha256(Sha256&&) noexcept;
  Sha256& operator=(Sha256&&) noexcept;

  void add(std::string_view bytes);
  std::string finish();  // once

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// Takes as long for different secrets as for equal ones of that length.
bool equal_secrets(std::string_view left, std::string_view right);

std::string to_hex(std::string_view bytes);  // lower case

std::string to_base64(std::string_view bytes);     // with padding
std::string to_base64url(std::string_view bytes);  // URL-safe, without padding

// Nothing unless the text is exactly what the writer above makes of the result.
std::optional<std::string> from_base64(std::string_view text);
std::optional<std::string> from_base64url(std::string_view text);

// A JSON Web Token, signed with HS256. `claims` is an object in JSON.
std::string web_token(std::string_view secret, std::string_view claims);

}  // namespace kivo::crypto
