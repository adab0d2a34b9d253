// JSON that others have written, where it's known how many values a sound text has: each can take many times
// the length of its text.
#pragma once

#include "common/json.h"

namespace kivo::json {

Json parse(std::string_view text, size_t most_values);

}  // namespace kivo::json
