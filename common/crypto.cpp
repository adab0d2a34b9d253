/*
 * Wraps OpenSSL's random bytes, digests and base64 in functions on byte strings; check() turns a
 * failure of the first two into an Error. The URL-safe forms go through the standard base64
 * functions and only swap letters and padding. Both readers write their result again and compare
 * it with the input, so a byte string has just one accepted text in each form. A web token uses
 * these pieces in turn: encode, sign, encode the signature.
 */
#include "common/crypto.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>

#include <cctype>

#include "common/error.h"

namespace kivo::crypto {
namespace {

constexpr std::string_view digits = "0123456789abcdef";

void check(bool ok) {
  if (!ok) throw Error("The cryptography library failed");
}

unsigned char* bytes_of(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }
const unsigned char* bytes_of(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

void replace(std::string& text, char from, char to) {
  for (char& letter : text)
    if (letter == from) letter = to;
}

}  // namespace

std::string random_bytes(size_t count) {
  std::string bytes(count, '\0');
  check(RAND_bytes(bytes_of(bytes), int(count)) == 1);
  return bytes;
}

std::string sha256(std::string_view bytes) {
  Sha256 digest;
  digest.add(bytes);
  return digest.finish();
}

std::string hmac_sha256(std::string_view key, std::string_view bytes) {
  std::string result(32, '\0');
  check(HMAC(EVP_sha256(), key.data(), int(key.size()), bytes_of(bytes), bytes.size(), bytes_of(result),
             nullptr));
  return result;
}

// Owns the OpenSSL context. The destructor and moves of Sha256 are defaulted below this definition
// because unique_ptr needs the complete type to delete it. A moved-from Sha256 has no state, so
// add() and finish() must not be called on it.
struct Sha256::State {
  EVP_MD_CTX* context = EVP_MD_CTX_new();
  ~State() { EVP_MD_CTX_free(context); }
};

Sha256::Sha256() : state_(std::make_unique<State>()) {
  check(EVP_DigestInit_ex(state_->context, EVP_sha256(), nullptr) == 1);
}
Sha256::~Sha256() = default;
Sha256::Sha256(Sha256&&) noexcept = default;
Sha256& Sha256::operator=(Sha256&&) noexcept = default;

void Sha256::add(std::string_view bytes) {
  check(EVP_DigestUpdate(state_->context, bytes.data(), bytes.size()) == 1);
}

std::string Sha256::finish() {
  std::string result(32, '\0');
  check(EVP_DigestFinal_ex(state_->context, bytes_of(result), nullptr) == 1);
  return result;
}

bool equal_secrets(std::string_view left, std::string_view right) {
  // Sizes come first because CRYPTO_memcmp reads the same count from both sides; a difference in
  // length therefore returns at once.
  return left.size() == right.size() && CRYPTO_memcmp(left.data(), right.data(), left.size()) == 0;
}

std::string to_hex(std::string_view bytes) {
  std::string text;
  // The bytes are taken as unsigned so that one above 127 can't give a negative index. The high
  // half goes first: 0xba gives "ba".
  for (unsigned char byte : bytes) (text += digits[byte >> 4]) += digits[byte & 15];
  return text;
}

std::string to_base64(std::string_view bytes) {
  // Every group of three bytes, even a partial one, takes four characters: 4 bytes need (4 + 2) /
  // 3 * 4 = 8.
  std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');  // with the library's closing NUL
  EVP_EncodeBlock(bytes_of(text), bytes_of(bytes), int(bytes.size()));
  text.pop_back();
  return text;
}

std::string to_base64url(std::string_view bytes) {
  std::string text = to_base64(bytes);
  while (text.ends_with('=')) text.pop_back();
  replace(text, '+', '-');
  replace(text, '/', '_');
  return text;
}

std::optional<std::string> from_base64(std::string_view text) {
  std::string bytes(text.size() / 4 * 3, '\0');
  if (text.size() % 4 || EVP_DecodeBlock(bytes_of(bytes), bytes_of(text), int(text.size())) < 0)
    return std::nullopt;
  // The decoder gives three bytes for every four characters, padding included, so each '=' takes
  // one off: "APv//g==" yields 6 bytes and keeps 4. The check for empty matters with "====", which
  // has four signs to three bytes.
  for (size_t i = text.size(); i && text[i - 1] == '=' && !bytes.empty(); --i) bytes.pop_back();
  if (to_base64(bytes) != text) return std::nullopt;  // the library lets white space and loose bits pass
  return bytes;
}

std::optional<std::string> from_base64url(std::string_view text) {
  std::string standard(text);
  replace(standard, '-', '+');
  replace(standard, '_', '/');
  // Six characters get two signs; the outer remainder makes it none, not four, when the length
  // already divides by 4.
  standard.append((4 - standard.size() % 4) % 4, '=');
  std::optional<std::string> bytes = from_base64(standard);
  // Input that already had '+', '/' or '=' would decode too; writing it again exposes it, as with
  // "APv__g==" against "APv__g".
  if (bytes && to_base64url(*bytes) != text) return std::nullopt;
  return bytes;
}

std::string web_token(std::string_view secret, std::string_view claims) {
  // The signature covers exactly this text, dot included, so it must go into the token unchanged.
  const std::string text = to_base64url(R"({"alg":"HS256","typ":"JWT"})") + "." + to_base64url(claims);
  return text + "." + to_base64url(hmac_sha256(secret, text));
}

}  // namespace kivo::crypto
