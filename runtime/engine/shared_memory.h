// How a shared memory reaches the contexts of several threads, for this room.
#pragma once

#include "runtime/engine/context.h"

namespace kivo::engine {

struct SharedMemory::Handle {
  Handle() : clone(JS::StructuredCloneScope::SameProcess, nullptr, nullptr) {}

  JSObject* in(JSContext* cx);  // the memory as an object of this context

  JSAutoStructuredCloneBuffer clone;
  Alive alive;
};

}  // namespace kivo::engine
