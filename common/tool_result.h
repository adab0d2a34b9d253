// What an assistant's call of a tool comes back with. All that its model reads of it stands between marks:
// what others wrote may be anywhere in it, in names and errors, too.
#pragma once

#include "common/json.h"

namespace kivo {

// The value for the assistant's program, and the same as a text for its model.
Json tool_result(Json value);

// What went wrong.
Json tool_failure(const Json& value);

// A result, finished but for the braces around it.
std::string finished_result(Json value);

}  // namespace kivo
