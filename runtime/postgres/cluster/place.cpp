#include "runtime/postgres/cluster/place.h"

namespace kivo::cluster {

using engine::Type;

Place::Place(Shared& shared, uint32_t address, Pages::Owner owner, host::Guest& first)
    : shared_(shared),
      call_(host::Call{first, {}}),
      store_(shared.program->module.settings(), &*call_),
      memory_(store_.memory(*shared.memory)),
      ground_{store_, shared.memory, store_.new_table({Type::funcref, {1 + shared.program->elements}}),
              store_.new_global({Type::i32, true}, 0)},
      program_(shared.program, address, 1),  // no function has the place 0
      libraries_(ground_, program_, shared.pages, owner) {}

Place::~Place() { call_.reset(); }  // it holds what belongs to the store

void Place::run(host::Guest& guest) {
  call_.emplace(host::Call{guest, memory_});
  ground_.stack_pointer.set(program_.data + shared_.room());
  const bool laid = program_.lay_data(ground_);
  if (!ready_) program_.instantiate(ground_, imports(), laid);
  ready_ = true;
  program_.run("__wasm_apply_data_relocs");
  program_.run("_start");
}

// Beside what the host offers: where the stack lies, and functions that nobody has. A program may import
// those and live well, if it never calls them. Their address is null.
engine::Linker Place::imports() {
  const uint32_t end = program_.data + shared_.room();
  std::map<std::string, uint32_t> addresses = {
      {"__stack_low", end - stack_size}, {"__stack_high", end}, {"__heap_base", end}, {"__heap_end", end}};
  engine::Linker imports = shared_.functions;
  for (const auto& [module, name, type] : program_.program().module.imports()) {
    auto* function = std::get_if<engine::FunctionType>(&type);
    if (module == "env" && function)
      imports.define(module, name,
                     store_.new_missing_function(*function, "call to unresolved import env." + name));
    if (module == "GOT.func" || (module == "GOT.mem" && addresses.contains(name)))
      imports.define(module, name, store_.new_global({Type::i32, true}, addresses[name]));
  }
  return imports;
}

bool Place::clear() {
  const bool libraries = libraries_.close_all();
  return shared_.pages.clear(program_.data, shared_.room()) && libraries;
}

}  // namespace kivo::cluster
