// Finds in a project's database what the platform can't take.
#pragma once

#include "core/moves/inspection/descriptions.h"
#include "core/moves/inspection/plan.h"
#include "core/moves/inspection/reader.h"

namespace kivo::moves {

// Each of the following adds to the inventory's `unsupported`.

// `baseline` holds the digests of an untouched database (descriptions.h).
Task<> check_managed_schemas(const Reader& source, const Json& baseline, Inventory& inventory);
Task<> check_features(const Reader& source, Inventory& inventory);
Task<> check_files(const Reader& source, const Selection& selection, Inventory& inventory);

}  // namespace kivo::moves
