// What the log keeps of a request: enough to see why it failed, and none of the secrets that it brought
// along.
#pragma once

#include <chrono>
#include <string>

#include "common/http/message.h"
#include "common/json.h"

namespace kivo::gateway {

// What the answer says of its own failure, "" where it says nothing. Its body has to lie in memory.
std::string told_error(const http::Response& response);

struct LogEntry {
  std::string message;
  Json metadata;
};
LogEntry log_entry(const http::Request& request, std::string_view service, int status,
                   const std::string& error, std::chrono::milliseconds took);

}  // namespace kivo::gateway
