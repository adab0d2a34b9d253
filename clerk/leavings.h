#pragma once

#include "clerk/reply.h"
#include "common/async/task.h"

namespace kivo::clerk {

// Ends what these say, as far as the database lets us.
Task<> end(Leavings leavings);

Reply<Leavings> see_to(const Leavings& leavings, const std::string&);

}  // namespace kivo::clerk
