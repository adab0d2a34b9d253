// Edge functions and their secrets on their way to the hosted platform.
#pragma once

#include "core/moves/run/move.h"

namespace kivo::moves {

// Throws where the platform wouldn't take the function, which is described as its project does (with
// "files").
void check_function(const std::string& name, const Json& function);

// Throws where one of the project's functions isn't the version that was reviewed, and then says `more`.
Task<> check_function_sources(const Manager& manager, std::string project, const Run& run, std::string more);

// Those that were reviewed. `captured` lies in `worker`. No function takes another one's place.
Task<> copy_function_secrets(Move& move, std::shared_ptr<Manager> worker, std::string captured);
Task<> copy_functions(Move& move, std::shared_ptr<Manager> worker, std::string captured);

}  // namespace kivo::moves
