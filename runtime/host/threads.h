// How guest code runs on a thread, the first one of a guest or a further one.
#pragma once

#include <functional>

#include "runtime/host/imports.h"

namespace kivo::host {

// All that guests may import. Throws an Error for a function that is offered twice.
engine::Linker link_general_guest(bool threaded);

// What a further thread of a guest starts from.
struct GuestThreads {
  std::string guest_name;
  engine::Module program;
  engine::Linker linker;
  int nice;
  std::atomic<uint32_t> next_id = 1;
};

// An instance of a guest's program, on the thread that makes it.
class GuestInstance {
 public:
  GuestInstance(Guest& guest, const engine::Module& program, const engine::Linker& linker);

  // Calls a function that returns nothing. Throws an Error if there is none like that,
  // and whatever ended it: Exit, Finished, a trap...
  void run(std::string_view function, std::initializer_list<uint32_t> parameters = {});

  // The first memory that the program exports.
  std::optional<engine::Memory> first_memory() const;

 private:
  // Lets the guest stop this store. What belongs to the store goes with it.
  struct Running {
    explicit Running(GuestInstance& instance);
    ~Running();
    GuestInstance& instance;
  };

  const engine::Module program_;
  Call call_;
  engine::Store store_;
  Running running_;
  std::optional<engine::Instance> instance_;
};

// Runs `body` and says how it ended.
Outcome outcome_of(const std::function<void()>& body);

}  // namespace kivo::host
