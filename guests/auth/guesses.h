// Codes are short, so nobody may try many of them. Counts outlast the service's sleep.
//
// So often can people ask for mails, sign up and guess. May_send() counts mails, and sign_in.cpp accounts and
// passwords:
//
//                          of one place                     of all places
//                          for one address  for all         for one address  for all
//   mails                  1 a minute       100 a minute    3 a minute       1000 a minute
//   new accounts                            100 an hour
//   wrong passwords        10 a minute      100 a minute    100 a minute
//   wrong codes            5 in ten minutes 100 an hour     20 an hour       1000 an hour
//
// Who was signed in from the same place before only has the limits of the first column: what others do keeps
// him waiting for nothing. Where all have entered too many codes, those still count that were asked for from
// the same place, until there are 100 wrong ones for an address in a day. To these one place can add 20 at
// most. Links always count.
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
