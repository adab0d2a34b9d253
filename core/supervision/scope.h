// A project's part of the machine.
#pragma once

#include <string>

namespace kivo::supervision {

// Has the user's systemd, where there is one, put the processes of a runtime, and all that they will start,
// into a scope of their own. Linux shares its processors out evenly among these, whatever one of them runs,
// and one that runs out of memory takes no other along. Returns at once, and nothing depends on it.
void ask_for_scope(int runtime, const std::string& project);

}  // namespace kivo::supervision
