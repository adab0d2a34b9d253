// What a project's database relies on, and the destination's doesn't have.
#pragma once

#include "core/moves/inspection/plan.h"
#include "core/moves/inspection/reader.h"

namespace kivo::moves {

// Adds to the inventory's `obstacles` what the import would fail for, or leave behind.
Task<> check_differences(const Reader& source, const Reader& destination, Inventory& inventory);

// What ALTER ROLE and ALTER DATABASE have set in the source and not in the destination, without the values,
// which may be secrets. No dump has it.
Task<std::vector<std::string>> list_omitted_settings(const Reader& source, const Reader& destination);

// The statements that would give what arrives to its owners here: over there, all belongs to postgres.
Task<std::vector<std::string>> list_other_owners(const Reader& source);

// What lies outside of the one database that moves: others beside it, and settings of the whole server.
Task<std::vector<std::string>> list_left_behind(const Reader& source);

}  // namespace kivo::moves
