// A running guest, whether on a thread of this process or in a child of its own, and how to start one.
// All of this belongs to the run's own thread.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace kivo::services {

// Names and values in order. A name may occur more than once.
using Environment = std::vector<std::pair<std::string, std::string>>;

struct End {
  int code = 0;         // the exit code; 128 plus the signal's number where a signal ended the process
  std::string failure;  // what ended the guest instead of an exit, else ""

  std::string text() const;  // "exited with code 3", "failed: unreachable"
};

// What some guests can be asked, and what they tell.
enum class Request : char { PageOut = 1, Sleep = 2, StayAwake = 3 };
enum class Report : char { Ready = 1, Awake = 2 };  // Awake: it was asked to sleep, and goes on

class GuestRun {
 public:
  virtual ~GuestRun() = default;  // kills a guest that still runs

  virtual void stop(int signal) = 0;  // asks it to end
  virtual void kill() = 0;

  virtual void ask(Request) {}

  // `hear` runs on the run's thread, neither from within this call nor after the guest's destruction.
  virtual void on_report([[maybe_unused]] std::function<void(Report)> hear) {}
};

// Starts the guest anew at each call, or throws an Error. `ended` is called on the run's thread, once,
// neither from within the launch nor after the guest's destruction. It may destroy the guest.
using Launch = std::function<std::unique_ptr<GuestRun>(std::function<void(End)> ended)>;

// Work done on each data directory before the services see it: once, and again when the guest has changed.
struct MigrationJob {
  std::string label;   // "Auth"
  std::string digest;  // of the guest
  Launch launch;       // exits with 0 when all is done
};

}  // namespace kivo::services
