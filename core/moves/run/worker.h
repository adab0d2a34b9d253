// Projects that nobody else knows, for as long as some work needs them.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <vector>

#include "core/projects/manager.h"

namespace kivo::moves {

// Lets `work` have a manager of its own, whose projects go with it. `loops` serve them and must outlast it.
Task<> with_worker(Loops& loops, projects::Manager& manager,
                   std::function<Task<>(std::shared_ptr<projects::Manager> worker)> work);

// Folders that a killed application has left of them.
using Leftovers = std::vector<std::filesystem::path>;
Leftovers find_leftovers(projects::Manager& manager);

// Takes a while where the projects were large. What isn't gone when the application ends goes after its next
// start.
Task<> remove_leftovers(std::shared_ptr<projects::Manager> manager, Leftovers leftovers);

}  // namespace kivo::moves
