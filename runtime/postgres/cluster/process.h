// A process of a cluster, as the host's functions see it.
#pragma once

#include "runtime/host/imports.h"
#include "runtime/postgres/cluster/place.h"

namespace kivo::cluster {

class Cluster;

struct Process : host::Guest {
  Process(Cluster& cluster, int id, int seat, std::vector<std::string> arguments)
      : Guest(std::move(arguments), {}, std::make_shared<host::Latch>()),
        cluster(cluster),
        id(id),
        seat(seat) {
    counts_bytes = false;  // nobody here looks at that
  }

  Cluster& cluster;
  const int id;
  const int seat;  // the number of its control block, and of its pages

  Place* place = nullptr;       // while it runs
  const char* stack = nullptr;  // where the thread's own began then
  uint32_t mapped = 0;          // pages that it has taken
  std::string library_problem;  // the last, until it has asked
};

inline Process& self(host::Call& call) { return static_cast<Process&>(call.guest); }

// Ends a process as a signal does.
struct Killed : Error {
  explicit Killed(int signal) : Error("killed by signal " + std::to_string(signal)), signal(signal) {}
  int signal;
};

// What only processes can import, beside what all guests can.
extern const host::Imports process_functions, memory_functions;

}  // namespace kivo::cluster
