// What of a project's database the user has chosen to take along.
#pragma once

#include "core/moves/inspection/descriptions.h"
#include "core/moves/inspection/plan.h"
#include "core/moves/inspection/reader.h"

namespace kivo::moves {

// Tables whose rows can be selected.
Task<std::vector<Table>> list_tables(const Reader& source);

// Completes the selection, for instance by the partitions of its tables, counts what it takes along, and
// notes the foreign keys that lead out of it. Refuses one that names what isn't there. Gives it with the
// tables that are missing for these keys, so that a rehearsal doesn't stumble over them once more.
Task<Selection> check_selection(const Reader& source, Selection& selection, Inventory& inventory);

}  // namespace kivo::moves
