// A role that has the rights of another one and no others.
//
// Looking at a table's rows runs functions of whoever made a view or a policy, and changing rows runs
// triggers. In a session of the database's owner they could do everything: `set role` doesn't help, as a
// function can undo it. So the session signs in as a role that has nothing else to go back to.
#pragma once

#include <string>

#include "clerk/database.h"

namespace kivo::clerk {

struct Deputy {
  // A name that nobody has.
  static std::string new_name();

  // Makes the role, by a session of the database's owner, and gives an account with it. The first thing to
  // run there is `set role`.
  static Task<Account> make(Session& owner, Account account, std::string name, std::string role);

  // Takes it away with all that it owns, if it was made.
  static Task<> remove(Account owner, std::string name);
};

}  // namespace kivo::clerk
