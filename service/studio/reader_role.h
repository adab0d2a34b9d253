// The role of those who only read: it sees everything, owns nothing, and has a password that nobody keeps.
#pragma once

#include <map>
#include <string>

#include "common/mutex.h"
#include "core/projects/database.h"

namespace kivo::studio {

using projects::DatabaseAccount, projects::DatabaseSession;

class ReaderRole {
 public:
  static constexpr const char* name = "kivo_mcp_reader";

  // Brings the role into the form that it has to have, whatever was done to it, and gives an account with it.
  // `owner` is a session of the database's owner, and `account` how it signed in.
  Task<DatabaseAccount> prepare(DatabaseSession& owner, DatabaseAccount account);

 private:
  Mutex mutex_;
  std::map<std::string, std::string> verifiers_
      GUARDED_BY(mutex_);  // by password: while they last, the role needs no change
};

}  // namespace kivo::studio
