// The realtime service as a process of its own, `kivo-wasm realtime-guest`.
#pragma once

#include "runtime/run/options.h"

namespace kivo::run {

// Reads the guest's environment from standard input, whose end stops it, and serves the listener that it
// finds at descriptor 3. Returns the guest's exit status. Throws an Error.
int run_realtime_guest(const Options& options);

}  // namespace kivo::run
