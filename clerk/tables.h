// A database's tables, for assistants.
#pragma once

#include "clerk/reply.h"

namespace kivo::clerk {

Reply<Tables> describe_tables(const Tables& question, const std::string& sql);

}  // namespace kivo::clerk
