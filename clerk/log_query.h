// SQL of an assistant's own over a project's log.
#pragma once

#include <string>

#include "common/clerk_protocol.h"

namespace kivo::clerk {

struct LogRows {
  std::string list;  // a JSON array of the first rows, as many as have room
  std::size_t shown = 0, total = 0;
};

// The rows of one SELECT over the newest 10,000 entries, which it finds in the table `logs` and in a view for
// each service. Nothing else is within its reach. Ends after five seconds, or when it wants too much memory;
// there are 10,000 rows and 1 MiB at most. Of them the list has `most` bytes.
LogRows query_log(const std::string& sql, const LogWindow& window, std::size_t most = 1 << 20);

}  // namespace kivo::clerk
