// After the machine has slept: projects that no longer answer are started again.
#pragma once

#include <memory>

#include "common/async/task.h"
#include "core/projects/manager.h"

namespace kivo::shell {

// Looks after each project that ran when the machine went to sleep, and prints one line about
// all of them.
Task<> recover_after_wake(std::shared_ptr<projects::Manager> manager, projects::PowerRecovery::Ticket ticket);

}  // namespace kivo::shell
