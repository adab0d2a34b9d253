// Passwords, kept as bcrypt texts.
#pragma once

#include <string>

#include "guests/auth/call.h"

namespace kivo::guests::auth {

// Both take some 50 ms, in which the service does nothing else.
std::string hash_password(const std::string& password);
bool fits_hash(const std::string& password, const std::string& hash);  // an empty hash takes as long

// Refuses a password that is too short to be safe, or too long to count whole.
bool accept_password(const Call& call, const std::string& password);

}  // namespace kivo::guests::auth
