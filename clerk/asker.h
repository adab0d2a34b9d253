// What the answers to questions use of this process.
#pragma once

#include "common/async/loops.h"
#include "common/clerk_protocol.h"

namespace kivo::clerk {

// The socket at whose other end the application asks.
const Fd& asker();

// Has the task run, and waits for its end.
Loops& loop();
template <class T>
T wait_for(Task<T> task) {
  return loop().run(std::move(task));
}

// Tells what somebody else is to end if we can't. What was told last holds.
void leave(const Leavings& leavings);

}  // namespace kivo::clerk
