// Answers for assistants, as their programs get them.
#pragma once

#include "common/clerk_protocol.h"

namespace kivo::clerk {

// Throws where the value is larger than an assistant's program could want.
std::string finished(const ToolResult& wanted, Json value);

}  // namespace kivo::clerk
