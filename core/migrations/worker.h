// Projects that nobody else knows, for as long as some work needs them.
#pragma once

#include <functional>
#include <memory>

#include "core/projects/manager.h"

namespace kivo::migrations {

// Lets `work` have a manager of its own, whose projects go with it. `loops` serve them and must outlast it.
Task<> with_worker(Loops& loops, projects::Manager& manager,
                   std::function<Task<>(std::shared_ptr<projects::Manager> worker)> work);

// Removes what a killed application has left of them.
void remove_workers(projects::Manager& manager);

}  // namespace kivo::migrations
