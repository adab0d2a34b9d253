// An app in an emulated machine, from start to end.
#pragma once

#include <filesystem>
#include <optional>

#include "runtime/compute/app/guest_plan.h"
#include "runtime/services/artifacts.h"

namespace kivo::compute {

// Restores the machine from its snapshot or boots it, and serves the app until it ends, sleeps or stops. The
// calling process runs nothing else. Returns the exit status. Throws an Error.
int run_machine_guest(GuestPlan plan, const services::Artifact& emulator,
                      const std::optional<std::filesystem::path>& cache_dir);

}  // namespace kivo::compute
