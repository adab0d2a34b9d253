// TypeScript types of what a project's database holds.
#pragma once

#include "clerk/reply.h"

namespace kivo::clerk {

// The text of a module that exports one type. It is written by a script in an engine of its own, which may
// take 128 MiB of memory and 90 seconds, and reaches nothing but the database, which it reads.
Reply<Types> generate_types(const Types& question, const std::string&);

}  // namespace kivo::clerk
