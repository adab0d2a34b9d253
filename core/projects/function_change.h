// A change of a project's functions, made around a restart. Not for other rooms.
#pragma once

#include "core/projects/functions.h"

namespace kivo::projects {

struct FunctionChange {
  functions::Tree tree;
  functions::Tree::Part part;
  Json next;
  std::function<Task<>()> prove = {};  // what has to hold while the project runs, which it does for that
};

// Either the change holds when this returns, or it throws and all is as it was.
Task<> apply(Manager& manager, const Manager::Turn& turn, FunctionChange change, Requester requester,
             Checkpoint check);

// Refuses what the client no longer wants or may, and everything once the application closes.
Checkpoint while_open(std::shared_ptr<Manager> manager, Checkpoint check);

}  // namespace kivo::projects
