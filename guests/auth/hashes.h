// Computes on threads of their own what takes long: hashes of passwords. Others are answered meanwhile.
#pragma once

#include <string>

#include "guests/lib/loop.h"

namespace kivo::guests::auth {

// The bcrypt text of a password, made as `setting` begins; "" if that makes no sense. When more want one than
// there are threads, the clients take turns, however many each of them asks for.
Task<std::string> compute_hash(std::string password, std::string setting, std::string client);

}  // namespace kivo::guests::auth
