// The pages of the one memory that all processes of a cluster live in, and whose they are.
#pragma once

#include <memory>
#include <vector>

#include "common/mutex.h"
#include "runtime/engine/engine.h"

namespace kivo::cluster {

constexpr uint32_t page = 65536;
constexpr uint32_t whole_pages(uint32_t size) { return (size + page - 1) / page * page; }

class Pages {
 public:
  // Small numbers are for the caller to give out. The first four pages are the control region.
  using Owner = uint16_t;
  static constexpr Owner nobody = 0, lost = 0xfffd, segments = 0xfffe, control = 0xffff;

  explicit Pages(std::shared_ptr<const engine::SharedMemory> memory);

  // Whole pages full of zeros. Throws Errno::nomem, also for an owner who `has` so many and would leave fewer
  // to all others, as there always is a little for everybody.
  uint32_t take(uint32_t size, Owner owner, size_t has = 0);

  // Throws Errno::inval, and changes nothing, unless all of it is the owner's.
  void give_back(uint32_t address, uint32_t size, Owner owner);
  void give_back_all(Owner owner);

  // Zeros again, which take no room until they are used. False when the system has no new pages.
  bool clear(uint32_t address, uint32_t size);

 private:
  void free(size_t first, size_t count) REQUIRES(lock_);

  const std::shared_ptr<const engine::SharedMemory> memory_;
  Mutex lock_;
  std::vector<Owner> owners_ GUARDED_BY(lock_);
  size_t lowest_ GUARDED_BY(lock_) = 0;  // below it nothing is free
  size_t left_ GUARDED_BY(lock_);
};

}  // namespace kivo::cluster
