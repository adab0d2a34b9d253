// Passwords, kept as bcrypt texts.
#pragma once

#include <string>

#include "guests/auth/call.h"

namespace kivo::guests::auth {

// Both take some 50 ms, in which others are answered.
Task<std::string> hash_password(const Call& call, std::string password);
Task<bool> fits_hash(const Call& call, std::string password, std::string hash);  // an empty one takes as long

// The same for a sign-up: for one address it's always the same text, so that several can be compared.
Task<std::string> hash_sign_up(const Call& call, std::string email, std::string password);

// Refuses a password that is too short to be safe, or too long to count whole.
bool accept_password(const Call& call, const std::string& password);

}  // namespace kivo::guests::auth
