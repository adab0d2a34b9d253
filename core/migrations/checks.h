// Finds in a project's database what the user's selection would break, and what the platform can't take.
#pragma once

#include "core/migrations/captures.h"
#include "core/migrations/database.h"
#include "core/migrations/plan.h"

namespace kivo::migrations {

// Tables whose rows can be selected.
Task<std::vector<Table>> list_tables(const Reader& source);

// Completes the selection, for instance by the partitions of its tables, counts what it takes along, and
// notes the foreign keys that lead out of it. Refuses one that names what isn't there.
Task<> check_selection(const Reader& source, Selection& selection, Inventory& inventory);

// Each of the following adds to the inventory's `unsupported`.

// `baseline` holds the digests of an untouched database (captures.h).
Task<> check_managed_schemas(const Reader& source, const Json& baseline, Inventory& inventory);
Task<> check_features(const Reader& source, const Reader& destination, Inventory& inventory);
Task<> check_files(const Reader& source, const Selection& selection, Inventory& inventory);

// What ALTER ROLE and ALTER DATABASE have set in the source and not in the destination, without the values,
// which may be secrets. No dump has it.
Task<std::vector<std::string>> list_omitted_settings(const Reader& source, const Reader& destination);

}  // namespace kivo::migrations
