// Finds in a project what the hosted platform can't take. Each check adds sentences to the inventory's
// `obstacles`.
#pragma once

#include "core/moves/inspection/destination.h"

namespace kivo::moves {

// `baseline` holds the digests of an untouched database (descriptions.h).
Task<> check_managed_schemas(const Reader& source, const Json& baseline, Inventory& inventory);

// All that obstacles.sql lists.
Task<> check_things(const Reader& source, const Selection& selection, Inventory& inventory);

// The names of files, how large they are, and whether they can keep their owners.
Task<> check_files(const Reader& source, Destination destination, const HostedSettings& hosted,
                   const Selection& selection, Inventory& inventory);

}  // namespace kivo::moves
