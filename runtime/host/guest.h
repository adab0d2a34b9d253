// What the host keeps for one guest, shared by all its threads.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/fd.h"
#include "common/mutex.h"
#include "runtime/host/descriptor.h"
#include "runtime/host/latch.h"
#include "runtime/host/memory.h"
#include "runtime/host/ports.h"
#include "runtime/host/signals.h"

namespace kivo::host {

struct GuestThreads;  // threads.h

struct Guest : std::enable_shared_from_this<Guest> {
  using Variables = std::vector<std::pair<std::string, std::string>>;

  // With the three standard streams and nothing else open. Throws an Error for an
  // argument or variable that holds a zero byte.
  Guest(std::vector<std::string> arguments, const Variables& environment, std::shared_ptr<Latch> finished);
  ~Guest();

  std::vector<std::string> arguments;
  std::vector<std::string> environment;  // as "NAME=value"
  std::optional<std::string> working_directory;
  const std::chrono::steady_clock::time_point start;  // of the guest's monotonic clock

  // Its done() is the guest's stop flag.
  const std::shared_ptr<Latch> finished;
  std::shared_ptr<Signals> signals;

  // Whether poll_oneoff tells how many bytes can be read, which takes a system call each time.
  bool counts_bytes = true;

  DescriptorTable descriptors;
  std::vector<PreparedPort> ports;

  std::shared_ptr<const engine::SharedMemory> shared_memory;  // of a threaded guest
  std::unique_ptr<GuestThreads> threads;                      // of a threaded guest

  // Publishes the outcome, unless there is one, and ends the guest's code on all
  // threads: also where it computes or sleeps without calling the host.
  void finish(Outcome outcome);

  // The stores in which the guest's code may be running.
  Mutex stores_lock;
  std::vector<engine::Store*> stores GUARDED_BY(stores_lock);

  // Keeps the reading end that forker() gave the guest from reaching its end.
  Mutex forker_lock;
  Fd forker_write_end GUARDED_BY(forker_lock);
};

// What a host function receives: its guest, and the memory of the thread that calls.
struct Call {
  Guest& guest;
  Memory memory;
};

}  // namespace kivo::host
