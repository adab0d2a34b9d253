// What a review tells people: what stands in the way of a move, and what is good to know before.
#pragma once

#include <map>

#include "core/moves/inspection/plan.h"
#include "core/moves/rehearsal/rehearsal.h"

namespace kivo::moves {

// What the review has found out besides what stands in the plan already.
struct Facts {
  std::uint64_t all_files = 0;  // in this project
  bool by_account = false;      // reaches the platform, which then tells less than by a token

  std::uint64_t needed_space = 0, free_space = 0;  // on this computer, in bytes
  std::optional<Rehearsal> rehearsal;              // if there was room for it

  // Why these can't move. Empty: they can.
  std::string accounts, auth_settings;
  std::map<std::string, std::string> functions;  // by their names
  std::vector<std::string> local_secrets;        // that mean this computer

  // What stays here
  std::vector<std::string> database_settings, owners, outside_database;
};

// Adds to the plan's `blockers` and `warnings`, and cuts its lists where they are very long.
void add_findings(const Facts& facts, Plan& plan);

// What remains to be done by hand. `address` is the hosted project's.
std::vector<std::string> make_checklist(const Selection& chosen, const std::string& address,
                                        std::size_t omitted_functions);

}  // namespace kivo::moves
