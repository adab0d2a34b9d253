// A guest computes on one processor. Several of the same program use more of the machine, and look like one.
#pragma once

#include "runtime/services/guest.h"

namespace kivo::services {

// For guests that share listeners, and keep nothing that another one would miss: whoever is free takes the
// next connection. They end together, as the first of them does.
Launch spread(Launch launch);

}  // namespace kivo::services
