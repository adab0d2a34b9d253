// An app in its container, from start to end.
#pragma once

#include "runtime/compute/app/guest_plan.h"

namespace kivo::compute {

// Starts the app and serves it until it ends, is to sleep or to stop. The calling process runs nothing else,
// has started no thread yet, and ends with the app: with status 0 if that was asked to. Throws an Error when
// the container can't start.
[[noreturn]] void run_container(GuestPlan plan);

}  // namespace kivo::compute
