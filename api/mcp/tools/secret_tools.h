// What the page needs on which a person types a secret.
#pragma once

#include "api/mcp/tools/services.h"

namespace kivo::mcp {

// Throws unless the request is open, and its assistant may still have it.
void authorize(const Services& services, const SecretRequest& request);

}  // namespace kivo::mcp
