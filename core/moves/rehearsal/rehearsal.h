// A move's import, tried where nothing can break: in a new project that nobody else knows. It sorts texts as
// the destination does, and its owner may do there what the destination's owner may.
//
// Many a schema arrives otherwise than it was written, as a dump changes the text of conditions and the names
// of constraints. So it is the rehearsal that tells how the destination will look.
#pragma once

#include <memory>

#include "core/moves/database/import.h"
#include "core/moves/rehearsal/platform_rights.h"
#include "core/projects/manager.h"

namespace kivo::moves {

struct Rehearsal {
  std::vector<std::string> refused;   // what the database wouldn't take, each with the reason and what to do
  Json schemas;                       // as describe_schemas() gives them
  std::vector<std::string> reworded;  // written otherwise after a dump, though it means the same
  std::vector<std::string> customizations;
  PlatformRights rights;
};

// `manager` is a worker (worker.h). Rows take part as the selection says: many faults show only with them.
Task<Rehearsal> rehearse(std::shared_ptr<projects::Manager> manager, Import import, Selection selection,
                         Database destination);

}  // namespace kivo::moves
