// A database's refusal as an editor shows it.
#pragma once

#include <string>

#include "common/json.h"
#include "core/projects/database.h"

namespace kivo::studio {

// The parts of the error, all of them texts and named for what they are (`message`, `code`, `position`,
// `hint`...), and `formattedError`: everything in lines, with the place in `sql` marked by "^".
Json describe_refusal(const projects::DatabaseError& error, const std::string& sql);

}  // namespace kivo::studio
