#pragma once

#include <string>

namespace kivo::mcp {

// Servers outside of this machine. Without an address there are none of their tools.
struct OnlineServices {
  std::string documentation;  // a GraphQL endpoint
  std::string feedback;       // a REST interface, up to and with "/rest/v1/"
  std::string feedback_key;   // which it wants to see
};

}  // namespace kivo::mcp
