// Carries a reviewed move out: the project stops for as long as its capture takes, and everything else is
// done from that capture, while the project runs on.
#pragma once

#include "core/moves/run/move.h"
#include "core/moves/run/worker.h"

namespace kivo::moves {

// Gives the record as it stands at the end, however that came. Throws where nothing was begun. `loops`
// serve the captured project and must outlast it.
Task<Run> execute(Loops& loops, Move move);

// After an end of the application: marks what was under way as interrupted, and gives what is left of
// captured projects, to be removed.
Leftovers recover(Manager& manager);

// Starts the project again where a move has left it stopped, as it was asked to.
Task<Run> release_source(std::shared_ptr<Manager> manager, std::string run);

}  // namespace kivo::moves
