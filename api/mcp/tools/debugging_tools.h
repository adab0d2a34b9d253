// What other families need of the debugging tools.
#pragma once

#include "api/mcp/tools/services.h"

namespace kivo::mcp {

// The rows of an assistant's SQL (`sql`) over the project's logs, between `iso_timestamp_start` and
// `iso_timestamp_end` where they are given, as the text of a JSON array.
Task<std::string> query_logs(const Services& services, std::string project, Json arguments);

// The last that the function's program has printed since then, in a sentence; "" where it hasn't.
Task<std::string> last_words(const Services& services, std::string project, std::string function,
                             std::int64_t since);

}  // namespace kivo::mcp
