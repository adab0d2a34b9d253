// SQL of an assistant's own over log documents.
#pragma once

#include <string>
#include <vector>

#include "common/json.h"

namespace kivo::mcp {

// The rows of one SELECT over these documents, which it finds in the table `logs` and in a view for each
// service. Nothing else is within its reach. Ends after five seconds, or when it wants too much memory; gives
// 10,000 rows and 1 MiB at most. Call it on the blocking pool.
Json query_log_documents(const std::string& sql, const std::vector<std::string>& documents);

}  // namespace kivo::mcp
