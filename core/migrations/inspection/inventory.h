// What a database holds, in numbers, and what of it can't move.
#pragma once

#include "core/migrations/inspection/plan.h"
#include "core/migrations/inspection/reader.h"

namespace kivo::migrations {

// No row leaves the database: it sums them up itself.
Task<Inventory> take_inventory(const Reader& reader);

}  // namespace kivo::migrations
