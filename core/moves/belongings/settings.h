// A project's sign-in settings on their way to the hosted platform.
#pragma once

#include "core/moves/run/move.h"

namespace kivo::moves {

// Those that were reviewed. `captured` lies in `worker`.
Task<> copy_settings(Move& move, std::shared_ptr<Manager> worker, std::string captured);

}  // namespace kivo::moves
