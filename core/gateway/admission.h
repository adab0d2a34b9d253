// Whether a request may pass to a project, and as what it arrives there.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "common/http/message.h"
#include "core/gateway/routes.h"

namespace kivo::gateway {

// Thrown for a request that may not pass.
struct Refusal {
  int status;
  std::string text;
};

// An image to be transformed on its way back.
struct Rendering {
  std::map<std::string, std::string> parameters;
  std::string accept;
};

// The request's origin, if it has one that the project allows.
std::optional<std::string> accepted_origin(const http::Request& request, const Route& route,
                                           const std::string& own_origin);

// Checks keys and tokens, and turns the request into the one for the project's runtime, all but its
// forwarding headers. What the client's connection alone concerns must be gone already, so that the
// runtime gets no other headers than those that were checked.
std::optional<Rendering> admit(http::Request& request, const Route& route);

// Replaces what the client said of the way that the request took.
void set_forwarding_headers(http::Headers& headers, const Route& route, const std::string& host,
                            std::uint16_t port, const std::string& client);

}  // namespace kivo::gateway
