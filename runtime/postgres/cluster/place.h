// Where processes run, one after the other, on the thread that makes this. A second one finds everything
// ready: only the data of the program begins anew.
#pragma once

#include "runtime/host/imports.h"
#include "runtime/postgres/cluster/libraries.h"

namespace kivo::cluster {

constexpr uint32_t stack_size = 7 << 20;                             // in the memory: what programs are told
constexpr size_t native_stack_size = 8 << 20;                        // for the program, of its thread's own
constexpr engine::Settings settings{native_stack_size, true, true};  // for programs and libraries

class Place {
 public:
  // All that its processes share with others.
  struct Shared {
    const std::shared_ptr<Program> program;
    const std::shared_ptr<Libraries> libraries;  // null: they can't load any
    const engine::Linker functions;              // of the host
    const std::shared_ptr<const engine::SharedMemory> memory =
        std::make_shared<engine::SharedMemory>(engine::MemoryType{{65536, 65536}, true});
    Pages pages{memory};

    uint32_t room() const { return whole_pages(program->data_size) + stack_size; }
  };

  // The program lies at `address`, where it has room() pages of `owner`'s that hold zeros. `first` is the
  // first guest that will run here.
  Place(Shared& shared, uint32_t address, Pages::Owner owner, host::Guest& first);
  ~Place();

  // Runs the program from its beginning. Throws what ended it, unless it returned.
  void run(host::Guest& guest);

  // Gives back the memory that the last process used. False when it can't: then no other may run here.
  bool clear();

  // Ends what runs, and all that would run here. From any thread.
  void stop() { store_.stop(); }

  LoadedLibraries& libraries() { return libraries_; }

 private:
  engine::Linker imports();

  Shared& shared_;
  std::optional<host::Call> call_;  // what the host's functions get
  engine::Store store_;
  const host::Memory memory_;
  const Ground ground_;
  Placed program_;
  bool ready_ = false;
  LoadedLibraries libraries_;
};

}  // namespace kivo::cluster
