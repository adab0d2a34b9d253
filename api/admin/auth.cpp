/*
 * Admits an administrator by Argon2 password or by one-time launch token, and keeps sessions in
 * memory. The steps are independent: issue() checks no credentials itself, so callers must first
 * get true from check_password() or redeem(), and call allow_login() before a password check to
 * limit the rate. One mutex guards attempts, launch tokens and sessions.
 */
#include "api/admin/auth.h"

#include <argon2.h>

#include "common/error.h"
#include "core/secrets/secrets.h"

namespace kivo::admin {
namespace {

using namespace std::chrono_literals;

constexpr auto session_life = 8h;
constexpr auto launch_life = 60s;
constexpr size_t most_sessions = 128, most_launch_tokens = 32, most_attempts = 8, longest_password = 1024;

// The closing $ matters: without it, "$argon2i" would also match "$argon2id$" hashes.
constexpr std::pair<std::string_view, argon2_type> variants[] = {
    {"$argon2id$", Argon2_id}, {"$argon2i$", Argon2_i}, {"$argon2d$", Argon2_d}};

int verify(const std::string& hash, const std::string& password) {
  for (auto [prefix, type] : variants)
    if (hash.starts_with(prefix)) return argon2_verify(hash.c_str(), password.data(), password.size(), type);
  return ARGON2_DECODING_FAIL;
}

}  // namespace

Auth::Auth(std::optional<std::string> password_hash) : password_hash_(std::move(password_hash)) {
  if (!password_hash_) return;
  // A trial run with an empty password: a mismatch still proves the hash parses, while other
  // errors stop construction.
  const int result = verify(*password_hash_, "");
  if (result != ARGON2_OK && result != ARGON2_VERIFY_MISMATCH)
    throw Error("Invalid administrator password hash");
}

bool Auth::allow_login() {
  Lock lock(mutex_);
  const auto now = AwakeClock::now();
  // Sliding window: after eight recorded attempts, the next waits until the oldest is 60s old.
  // Refused calls aren't recorded, so they don't prolong the wait.
  std::erase_if(attempts_, [&](auto attempt) { return now - attempt >= 60s; });
  if (attempts_.size() >= most_attempts) return false;
  attempts_.push_back(now);
  return true;
}

bool Auth::check_password(const std::string& password) const {
  // The length check comes first to bound the input hashed.
  return password_hash_ && password.size() <= longest_password &&
         verify(*password_hash_, password) == ARGON2_OK;
}

std::string Auth::launch() {
  Lock lock(mutex_);
  const auto now = AwakeClock::now();
  std::erase_if(launch_tokens_, [&](const auto& entry) { return entry.second <= now; });
  // At 32 unexpired tokens, all are dropped before the new one is added.
  if (launch_tokens_.size() >= most_launch_tokens) launch_tokens_.clear();
  const std::string token = secrets::random_secret();
  launch_tokens_[token] = now + launch_life;
  return token;
}

bool Auth::redeem(const std::string& launch_token) {
  Lock lock(mutex_);
  // Extracting removes the token even if expired, so it can't be redeemed twice.
  const auto found = launch_tokens_.extract(launch_token);
  return found && found.mapped() > AwakeClock::now();
}

Auth::Session Auth::issue() {
  Lock lock(mutex_);
  const auto now = AwakeClock::now();
  std::erase_if(sessions_, [&](const auto& entry) { return entry.second.expiry <= now; });
  if (sessions_.size() >= most_sessions) sessions_.clear();
  Session session = {secrets::random_secret(), secrets::random_secret()};
  // Expiry is fixed here; lookups don't extend it.
  sessions_[session.token] = {session.csrf, now + session_life};
  return session;
}

void Auth::revoke(const std::string& token) {
  Lock lock(mutex_);
  sessions_.erase(token);
}

std::optional<std::string> Auth::csrf(const std::string& token) const {
  Lock lock(mutex_);
  const auto found = sessions_.find(token);
  // Expired sessions count as absent, though their entries stay until issue() or revoke() removes
  // them.
  if (found == sessions_.end() || found->second.expiry <= AwakeClock::now()) return std::nullopt;
  return found->second.csrf;
}

}  // namespace kivo::admin
