#pragma once

#include "clerk/reply.h"

namespace kivo::clerk {

Reply<FunctionSource> read_function(const FunctionSource& question, const std::string& record);

}  // namespace kivo::clerk
