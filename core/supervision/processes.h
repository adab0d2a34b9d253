// What the system tells of running processes. All of it reads the whole process table: call it on the
// blocking pool.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace kivo::supervision {

std::vector<int> processes_of(int group);

// Whether somebody has stopped a process of the group, as SIGSTOP does: it does nothing until it may go on.
bool stands_still(int group);

// How much memory and processor time the application and its runtimes take.
struct Usage {
  std::uint64_t memory = 0;  // bytes, as each process counts them: shared pages several times
  double cpu = 0;            // cores, on average since the sample before
  std::uint64_t processes = 0;
};

// Keeps what it needs to tell the processor time between two samples, so keep it, too.
class ProcessSampler {
 public:
  // `tracked` gives process identifiers their labels. Any other process counts for its
  // nearest tracked ancestor, or for none.
  std::map<std::string, Usage> sample(const std::map<int, std::string>& tracked);

 private:
  struct Time {
    std::uint64_t started = 0, used = 0;  // ticks
  };
  std::map<int, Time> times_;
  std::chrono::steady_clock::time_point sampled_;
};

}  // namespace kivo::supervision
