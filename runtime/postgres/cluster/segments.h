// Memory and semaphores that processes share by agreement on a key, as in System V. Failures are thrown as
// Errno. Any thread may call anything.
#pragma once

#include <map>

#include "common/mutex.h"
#include "runtime/postgres/cluster/control.h"
#include "runtime/postgres/cluster/pages.h"

namespace kivo::cluster {

// What to do where nothing has the key yet. Key 0 is nobody's: what is asked with it is always new.
enum Flags : uint32_t { create = 1, exclusive = 2 };

class Segments {
 public:
  explicit Segments(Pages& pages) : pages_(pages) {}

  int get(int process, int key, uint32_t size, uint32_t flags);

  // Where the segment lies, which is the same for all. `wanted` is that or 0.
  uint32_t attach(int process, int id, uint32_t wanted);
  void detach(int process, uint32_t address);
  void detach_all(int process);  // has ended

  // Nobody finds it any more, and it goes with the last who is attached.
  void remove(int id);

  struct Status {
    int32_t key;
    uint32_t size;
    int32_t creator, last_user;
    uint32_t attached;
  };
  Status status(int id);

 private:
  struct Segment {
    int key;
    uint32_t address, size;
    int creator, last_user;
    std::map<int, uint32_t> attached = {};  // how often by which process
    bool removed = false;
  };
  using Entry = std::map<int, Segment>::iterator;
  Entry find(int id) REQUIRES(lock_);
  void free_if_unused(Entry entry) REQUIRES(lock_);

  Pages& pages_;
  Mutex lock_;
  std::map<int, Segment> segments_ GUARDED_BY(lock_);
  int next_id_ GUARDED_BY(lock_) = 1;
};

// Sets of semaphores. The host gives them their room; what they do is the processes' own work.
class Semaphores {
 public:
  explicit Semaphores(std::shared_ptr<const engine::SharedMemory> memory) : memory_(std::move(memory)) {}

  // Semaphore n of the set lies in the cell (id + 1 + n).
  int get(int key, int count, uint32_t flags);
  void remove(int id);

 private:
  struct Set {
    int key, count;
  };
  void clear(int id, int count);

  const std::shared_ptr<const engine::SharedMemory> memory_;
  Mutex lock_;
  std::map<int, Set> sets_ GUARDED_BY(lock_);  // by the cell before their first semaphore
};

}  // namespace kivo::cluster
