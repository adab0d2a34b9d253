// Brings a captured project into the hosted one, and compares what has arrived.
#pragma once

#include "core/moves/run/move.h"

namespace kivo::moves {

// `captured` runs in `worker` and belongs to nobody else. What a step has done is in the record before the
// next one begins, and what it's about to do where that couldn't be done twice.
Task<> transfer(Move& move, std::shared_ptr<Manager> worker, std::string captured);

}  // namespace kivo::moves
