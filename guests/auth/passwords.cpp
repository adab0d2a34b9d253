#include "guests/auth/passwords.h"

#include "guests/auth/hashes.h"
#include "guests/lib/crypto.h"

namespace kivo::guests::auth {
namespace {

constexpr char letters[] = "./ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";

// Of nobody's password.
const std::string nobody = "$2a$10$......................5N8vQHkYgCvCRwVmYMnCmvdYTvLKkK2";

Task<std::string> hash_with(const Call& call, std::string password, std::string bytes) {
  std::string salt = "$2a$10$";
  for (const unsigned char byte : bytes.substr(0, 22)) salt += letters[byte & 63];
  co_return co_await compute_hash(std::move(password), std::move(salt), call.request.client());
}

}  // namespace

Task<std::string> hash_password(const Call& call, std::string password) {
  co_return co_await hash_with(call, std::move(password), random_bytes(22));
}

Task<std::string> hash_sign_up(const Call& call, std::string email, std::string password) {
  co_return co_await hash_with(call, std::move(password),
                               hmac_sha256(call.service.settings.secret, "sign-up " + lower_ascii(email)));
}

Task<bool> fits_hash(const Call& call, std::string password, std::string hash) {
  // Other kinds may take any time.
  const bool known = hash.starts_with("$2") && password.find('\0') == password.npos;
  const std::string made =
      co_await compute_hash(std::move(password), known ? hash : nobody, call.request.client());
  co_return same_secret(made, hash) && known;
}

bool accept_password(const Call& call, const std::string& password) {
  const auto shortest = size_t(call.service.settings.shortest_password);
  if (password.size() < shortest) {
    call.refuse("weak_password", "A password needs at least " + std::to_string(shortest) + " characters");
    return false;
  }
  // What comes after either would count for nothing.
  if (password.size() > 72 || password.find('\0') != password.npos) {
    call.refuse("weak_password", "A password can't be longer than 72 bytes, or have a zero byte");
    return false;
  }
  return true;
}

}  // namespace kivo::guests::auth
