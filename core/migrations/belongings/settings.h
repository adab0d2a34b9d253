// A project's sign-in settings on their way to the hosted platform.
#pragma once

#include "core/migrations/run/move.h"

namespace kivo::migrations {

// Those that were reviewed. `captured` lies in `worker`.
Task<> copy_settings(Move& move, std::shared_ptr<Manager> worker, std::string captured);

}  // namespace kivo::migrations
