#include "guests/auth/passwords.h"

#include <crypt.h>

#include "guests/lib/crypto.h"

namespace kivo::guests::auth {
namespace {

constexpr char letters[] = "./ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";

// Of nobody's password.
const std::string nobody = "$2a$10$......................5N8vQHkYgCvCRwVmYMnCmvdYTvLKkK2";

std::string run(const std::string& password, const std::string& setting) {
  crypt_data data{};
  const char* hash = crypt_r(password.c_str(), setting.c_str(), &data);
  return hash ? hash : "";
}

}  // namespace

std::string hash_password(const std::string& password) {
  std::string salt = "$2a$10$";
  for (const unsigned char byte : random_bytes(22)) salt += letters[byte & 63];
  return run(password, salt);
}

bool fits_hash(const std::string& password, const std::string& hash) {
  // Other kinds may take any time.
  const bool known = hash.starts_with("$2");
  return same_secret(run(password, known ? hash : nobody), hash) && known;
}

bool accept_password(const Call& call, const std::string& password) {
  const auto shortest = size_t(call.service.settings.shortest_password);
  if (password.size() < shortest) {
    call.refuse("weak_password", "A password needs at least " + std::to_string(shortest) + " characters");
    return false;
  }
  if (password.size() > 72) {  // the rest would count for nothing
    call.refuse("weak_password", "A password can't be longer than 72 bytes");
    return false;
  }
  return true;
}

}  // namespace kivo::guests::auth
