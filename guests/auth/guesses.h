// Codes are short, so nobody may try many of them. Counts outlast the service's sleep.
#pragma once

#include "guests/auth/call.h"

namespace kivo::guests::auth {

// How long to wait until a code may be tried: for the wrong ones from the caller's own place, for those of
// all people that were meant for the same owner, and for all of any. The last two don't matter where the
// account has been signed in before.
struct Patience {
  Time own, common, all;
};

// `owner` is who the code was made for: an address, or a second factor. Others who try one of his wait until
// the transaction ends. None after a failure, which is answered.
Task<std::optional<Patience>> patience(Call& call, Transaction& change, std::string owner,
                                       std::string account);

// Counts a wrong one, ends the transaction and refuses.
Task<> refuse_guess(Call& call, Transaction& change, std::string owner, const char* code, const char* why);

}  // namespace kivo::guests::auth
