/*
 * Links a program to its place in the memory and the table, and calls its functions. instantiate()
 * must come before run() or find(). Unless the data was laid already, it keeps what the start
 * function wrote, so that lay_data() can put it back for later runs.
 */
#include "runtime/postgres/cluster/placed.h"

namespace kivo::cluster {

void Placed::instantiate(const Ground& ground, engine::Linker imports, bool laid) {
  auto number = [&](const char* name, uint32_t value) {
    imports.define("env", name, ground.store.new_global({engine::Type::i32, false}, value));
  };
  number("__memory_base", data);
  number("__table_base", elements);
  imports.define("env", "memory", ground.memory);
  imports.define("env", "__indirect_function_table", ground.table);
  imports.define("env", "__stack_pointer", ground.stack_pointer);

  try {
    instance_ = ground.store.instantiate(program_->module, imports);
  } catch (const Error& error) {
    throw LinkError(error.what());
  }
  instance_->start();  // lays the data down, unless that has been done
  if (laid) return;
  uint8_t* place = ground.memory->data() + data;
  try {
    // Must follow start() directly, before other code of the program changes the data.
    program_->data.keep(place, program_->data_size);
  } catch (const Error& error) {  // as without free descriptors
    throw LinkError(error.what());
  }
  // Maps the copy over the same bytes, so pages that are never written stay shared.
  program_->data.lay(place);
}

bool Placed::lay_data(const Ground& ground) { return program_->data.lay(ground.memory->data() + data); }

void Placed::run(const char* name) const { instance_->function(name, {})(); }

void Placed::run_if_present(const char* name) const {
  if (instance_->find(name)) run(name);
}

}  // namespace kivo::cluster
