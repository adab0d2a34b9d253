// What a session of a database answers to a text of SQL.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>

#include "clerk/database.h"

namespace kivo::clerk {

struct Answer {
  // Those of the last statement that had any, as rows.h writes them.
  std::string rows;
  std::set<std::string> hidden;  // names of columns that aren't all there, as rows.h says

  // How many rows all statements of each kind have found or changed: {"INSERT", 2}, {"SELECT", 0}.
  std::map<std::string, std::uint64_t> counts;

  std::string notices;  // what the database said meanwhile: "\nNOTICE: …", of many the first

  bool in_transaction = false;  // which the text has begun, or found, and not ended
};

// Throws once the session is ready for another text, unless it has ended. A text of several statements is
// refused where it has to be a single one.
Task<Answer> ask(Session& session, const std::string& sql, bool single);

}  // namespace kivo::clerk
