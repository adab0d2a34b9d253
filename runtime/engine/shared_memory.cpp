#include "runtime/engine/shared_memory.h"

#include <js/experimental/TypedData.h>

namespace kivo::engine {
namespace {

struct Policy : JS::CloneDataPolicy {
  Policy() {
    allowIntraClusterClonableSharedObjects();
    allowSharedMemoryObjects();
  }
};

}  // namespace

JSObject* SharedMemory::Handle::in(JSContext* cx) {
  RootedValue memory(cx);
  if (!JS_ReadStructuredClone(cx, clone.data(), JS_STRUCTURED_CLONE_VERSION, clone.scope(), &memory, Policy(),
                              nullptr, nullptr))
    throw_failure(cx);
  return &memory.toObject();
}

// The pages live as long as any object of any context that refers to them. So the first
// object is made where it goes at once, and the handle alone keeps them.
SharedMemory::SharedMemory(const MemoryType& type) : type_(type), handle_(std::make_unique<Handle>()) {
  on_new_thread(with_threads, [&](JSContext* cx) {
    RootedObject memory(cx, Description(cx).add(type.pages).add("shared", true).construct("Memory"));
    RootedValue value(cx, JS::ObjectValue(*memory));
    if (!handle_->clone.write(cx, value, JS::UndefinedHandleValue, Policy())) throw_failure(cx);
    data_ = Memory(root(memory)).data();
  });
}

SharedMemory::~SharedMemory() = default;

// The engine keeps its own list of sleepers, which only a context can reach.
void SharedMemory::wake(uint32_t address) const {
  on_root([&](JSContext* cx) {
    RootedObject memory(cx, handle_->in(cx)), buffer(cx, get(cx, memory, "buffer"));
    RootedObject words(cx, JS_NewInt32ArrayWithBuffer(cx, buffer, 0, -1));
    if (!words) throw_failure(cx);
    RootedObject global(cx, JS::CurrentGlobalOrNull(cx)), atomics(cx, get(cx, global, "Atomics"));
    JS::RootedValueArray<2> arguments(cx);
    arguments[0].setObject(*words);
    arguments[1].setNumber(address / 4);
    RootedValue woken(cx);
    call_method(cx, atomics, "notify", arguments, &woken);
  });
}

}  // namespace kivo::engine
