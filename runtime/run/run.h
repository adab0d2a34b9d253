// A run of the program: the database and all services behind two ports, until someone ends it.
#pragma once

#include <optional>

#include "common/fd.h"
#include "runtime/run/checks.h"
#include "runtime/run/desktop.h"

namespace kivo::run {

// What a run that the desktop application started has besides: the end of `input` stops it, and
// `readiness` gets one line when the services can be reached.
struct Desktop {
  DesktopSettings settings;
  Fd input, readiness;
};

// Returns the exit status: 0 after an orderly end, 1 after a failure that was told, 128 plus the signal's
// number when the end was forced. Throws an Error when the run can't start.
int serve(const Options& options, const Database& database, std::optional<Desktop> desktop);

}  // namespace kivo::run
