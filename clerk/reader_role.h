// The role of those who only read: it sees everything, owns nothing, and has a password that nobody keeps.
#pragma once

#include "clerk/database.h"

namespace kivo::clerk {

struct ReaderRole {
  static constexpr const char* name = "kivo_mcp_reader";

  // Brings the role into the form that it has to have, whatever was done to it, and gives an account with it.
  // `owner` is a session of the database's owner, and `account` how it signed in.
  static Task<Account> prepare(Session& owner, Account account);
};

}  // namespace kivo::clerk
