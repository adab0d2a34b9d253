// What an app may ask of the kernel, and how much of the machine it may take. For this room.
#pragma once

namespace kivo::compute {

// For good, and for all processes that come.
void give_up_rights();

// For the process that becomes the app, and all that it starts.
void limit_app(unsigned memory_mb);

}  // namespace kivo::compute
