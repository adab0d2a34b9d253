// A module's compiled code, for this room.
#pragma once

#include "runtime/engine/context.h"
#include "runtime/engine/interface.h"

namespace kivo::engine {

struct Module::Code {
  Code(const Settings& settings, Interface interface, RefPtr<JS::WasmModule> code)
      : settings(settings), interface(std::move(interface)), code(std::move(code)) {}

  const Settings settings;
  const Interface interface;
  const RefPtr<JS::WasmModule> code;  // any thread may use and drop it
  Alive alive;
};

// Compiles a small module in this thread's context.
RefPtr<JS::WasmModule> compile_here(JSContext* cx, std::span<const uint8_t> bytes);

}  // namespace kivo::engine
