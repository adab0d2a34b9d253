// Listens on a port that the system may have lent: it does so with those of its range, 32768 to 60999, to
// whoever connects somewhere, and keeps them for a minute afterwards. Nobody can listen there meanwhile.
#pragma once

#include "common/async/task.h"
#include "common/http/server.h"

namespace kivo::http {

// Waits until the port is free, but not for long, and not at all for a program that listens itself: throws
// Error.
Task<Listener> listen(Address address);

}  // namespace kivo::http
