// What a database holds, in numbers, and what of it can't move.
#pragma once

#include "core/moves/inspection/plan.h"
#include "core/moves/inspection/reader.h"

namespace kivo::moves {

// No row leaves the database: it sums them up itself.
Task<Inventory> take_inventory(const Reader& reader);

}  // namespace kivo::moves
