// Modules that can lie anywhere in a memory and in a table, and so many times in one.
#pragma once

#include <set>

#include "common/fd.h"
#include "common/mutex.h"
#include "runtime/engine/engine.h"

namespace kivo::cluster {

// The data with which a module begins, once for all its instances: each maps the same copy over its own place
// in the memory, so that only what it changes takes room.
class InitialData {
 public:
  // Lays the copy at `place`. False while there is none.
  bool lay(uint8_t* place) const;

  // What the first instance has laid down itself. Only the first call counts.
  void keep(const uint8_t* place, size_t size);

 private:
  mutable Mutex lock_;
  Fd copy_ GUARDED_BY(lock_);
  size_t size_ GUARDED_BY(lock_) = 0;
};

struct Program {
  // Throws an Error for a module that has a place of its own, or needs more than the host can give.
  explicit Program(engine::Module module);

  const engine::Module module;
  uint32_t data_size = 0;  // in the memory
  uint32_t elements = 0;   // in the table

  // Names what the program and the libraries that it loads expect of each other. Empty: it loads none.
  std::string interface;

  std::set<std::string, std::less<>> optional;  // imports that it can do without
  std::string no_library;                       // why others can't load it, if they can't

  InitialData data;
};

}  // namespace kivo::cluster
