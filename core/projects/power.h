// Which projects ran when the machine went to sleep, so that those that didn't survive
// it can be started again.
//
//   power.sleeping();                       // the system is about to sleep
//   auto ticket = power.woke();             // and wakes
//   for (auto [project, start] : ticket->running)
//     if (power.current(*ticket, project)) ...  // nobody stopped or started it since
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "common/mutex.h"

namespace kivo::projects {

class PowerRecovery {
 public:
  // Each start of a project has a number of its own.
  using Running = std::map<std::string, std::uint64_t>;

  struct Ticket {
    std::uint64_t epoch = 0;
    Running running;
  };

  void sleeping();
  std::optional<Ticket> woke();  // none without a sleep

  bool current(const Ticket& ticket, const std::string& project) const;
  void complete(const Ticket& ticket, const std::string& project);

  // What the manager tells. A runtime that ended by itself during sleep is still to be
  // recovered; a project that somebody started or stopped is not.
  std::uint64_t started(const std::string& project);
  void exited(const std::string& project, std::uint64_t start);
  void forget(const std::string& project);
  void cancel();

 private:
  mutable Mutex mutex_;
  std::uint64_t epoch_ GUARDED_BY(mutex_) = 0, starts_ GUARDED_BY(mutex_) = 0;
  bool sleeping_ GUARDED_BY(mutex_) = false;
  Running running_ GUARDED_BY(mutex_), asleep_ GUARDED_BY(mutex_);
};

}  // namespace kivo::projects
