// The Model Context Protocol over HTTP, in two revisions: the older one begins with `initialize`, in the
// newer one each request says by itself what it speaks. Neither has sessions here: a request is answered by a
// single JSON object, and hanging up cancels it.
#pragma once

#include <string>

#include "api/mcp/calls.h"
#include "common/http/message.h"

namespace kivo::mcp {

inline constexpr std::string_view modern_revision = "2026-07-28";
inline constexpr std::string_view older_revisions[] = {"2025-11-25", "2025-06-18"};  // the latest first

struct Service {
  const Toolbox& toolbox;
  Calls& calls;
};

// Answers one message of a connection that may send it.
Task<http::Response> answer_message(http::Request& request, std::string body, Connection connection,
                                    Service service);

}  // namespace kivo::mcp
