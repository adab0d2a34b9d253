// What an assistant's call of a tool comes back with.
#pragma once

#include "common/json.h"

namespace kivo {

// The value for the assistant's program, and the same as a text for its model, where `foreign` marks it as
// what others wrote.
Json tool_result(Json value, bool foreign = false);

// The part of it that models read.
Json tool_text(std::string text);

// The result of a call that gave texts of others, finished but for the braces around it.
std::string finished_result(Json value);

}  // namespace kivo
