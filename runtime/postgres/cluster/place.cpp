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
  if (ready_)
    program_.lay_data(ground_);
  else
    program_.instantiate(ground_, shared_.functions);
  ready_ = true;
  program_.run("__wasm_apply_data_relocs");
  program_.run("_start");
}

bool Place::clear() {
  const bool libraries = libraries_.close_all();
  return shared_.pages.clear(program_.data, shared_.room()) && libraries;
}

}  // namespace kivo::cluster
