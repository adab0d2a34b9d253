// What an app may ask of the kernel, and how much of the machine it may take. For this room.
#pragma once

#include "common/fd.h"

namespace kivo::compute {

// For good, and for all processes that come. This one may still look at all others.
void give_up_rights();

// For the process that becomes the app, and all that it starts. They ask on what is returned before they
// share memory.
Fd limit_app(unsigned memory_mb);

}  // namespace kivo::compute
