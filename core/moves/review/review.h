// Looks at both sides of a move and writes down what it would carry, what stands in its way, and what remains
// to be done by hand. Changes neither side: what only shows when it's tried is tried in a project of its own.
#pragma once

#include "core/moves/belongings/auth_patch.h"
#include "core/moves/inspection/destination.h"
#include "core/moves/run/runs.h"
#include "core/projects/manager.h"

namespace kivo::moves {

struct Prepare {
  std::string connection_id;
  Selection selection;
  AuthReview auth_review;
  std::optional<AuthReplacements> auth_replacements;

  static constexpr record::Rules rules = {.defaulted = {"auth_review"}};
};
BOOST_DESCRIBE_STRUCT(Prepare, (), (connection_id, selection, auth_review, auth_replacements))

// Of a project that runs. The result is stored, too. `loops` serve the rehearsal (worker.h).
Task<Run> prepare_review(Loops& loops, std::shared_ptr<projects::Manager> manager, std::string project,
                         Prepare request, Reach reach);

}  // namespace kivo::moves
