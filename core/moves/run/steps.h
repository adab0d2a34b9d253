// Steps that change the destination, over a network and by a platform that fail now and then.
#pragma once

#include <functional>

#include "common/async/task.h"

namespace kivo::moves {

// Takes a step, three times at most. An error with the code "unanswered" leaves open whether the step came
// about: `is_done` has a look before it's taken again, so that nothing happens twice.
Task<> take_step(std::function<Task<>()> step, std::function<Task<bool>()> is_done);

}  // namespace kivo::moves
