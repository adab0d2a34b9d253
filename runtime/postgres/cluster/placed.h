// A program in its place.
#pragma once

#include <memory>
#include <string>

#include "runtime/postgres/cluster/program.h"

namespace kivo::cluster {

// Why a program can't have its place. Any other Error ends the process that wanted it.
struct LinkError : Error {
  using Error::Error;
};

// What all that runs on one thread has in common.
struct Ground {
  engine::Store& store;
  const std::shared_ptr<const engine::SharedMemory> memory;
  const engine::Table table;
  const engine::Global stack_pointer;
};

class Placed {
 public:
  // Where its data lies in the memory, and its elements in the table.
  Placed(std::shared_ptr<Program> program, uint32_t data, uint32_t elements)
      : data(data), elements(elements), program_(std::move(program)) {}
  const uint32_t data, elements;

  // Makes the instance. `imports` offers what the program wants beside its place and the ground. Its start
  // function lays down the data, and does nothing where that is `laid` already: not for programs that set
  // more there, such as thread-local data. Throws a LinkError.
  void instantiate(const Ground& ground, engine::Linker imports, bool laid = false);

  // Lays down the data as at the beginning, where there are zeros now. False while no instance has shown it.
  bool lay_data(const Ground& ground);

  // Calls a function without parameters. Throws an Error if there is none, unless it may be missing.
  void run(const char* name) const;
  void run_if_present(const char* name) const;

  const Program& program() const { return *program_; }
  std::optional<engine::Extern> find(std::string_view name) const { return instance_->find(name); }

 private:
  std::shared_ptr<Program> program_;
  std::optional<engine::Instance> instance_;
};

}  // namespace kivo::cluster
