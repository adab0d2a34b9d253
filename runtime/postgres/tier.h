// The embedded database, running only while something needs it: started when the run begins, stopped after
// its idle limit once the services that use it are down, woken by the next request, and restarted after a
// crash unless it keeps crashing.
#pragma once

#include <chrono>
#include <deque>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "common/async/task.h"
#include "common/fd.h"
#include "runtime/services/child.h"
#include "runtime/services/state.h"

namespace kivo::postgres {

// The services that use the database, as far as the tier has to know them.
class Dependents {
 public:
  virtual ~Dependents() = default;

  // Whether a service without an idle limit of its own is up.
  virtual bool keep_awake() = 0;

  // Asks those that are up to stop, and says so; after a crash of the database it kills those that it can.
  // True while one is still up.
  virtual bool stop(bool crashed) = 0;
};

// Ways to make things go wrong on purpose.
struct TierFaults {
  unsigned failing_wakes = 0;               // this many starts after the first fail
  std::filesystem::path hold_exit;          // an end is noticed only when this file exists
  std::chrono::milliseconds stop_delay{0};  // between the decision to sleep and the stop
};

class Tier {
 public:
  struct Settings {
    std::string data_dir, jwt_secret, password;
    Fd listener;  // that the database serves
    Fd lock;      // of the data directory
    std::optional<std::filesystem::path> cache_dir;
    std::optional<std::chrono::seconds> idle_limit;  // none: it never sleeps
    TierFaults faults;
  };

  enum class Notice { FirstUp, AwakeAgain };

  // All calls come from the thread that runs the loop. What happens meanwhile is noted there.
  Tier(Executor loop, Settings settings);
  ~Tier();  // stops a database that still runs, and waits for that

  // The first start. Throws Error.
  void start();

  // Does what is due: to be called after every handler of the loop, and at next_deadline(). Throws Error when
  // the database can't go on; the tier is closed then.
  std::optional<Notice> advance(Dependents& dependents);
  services::Deadline next_deadline(bool keep_awake) const;

  // What requests wait on.
  const std::shared_ptr<services::ServiceState>& state() const { return database_; }

  // Asks a running database to give back memory that it doesn't use.
  void page_out();

  // The end of the run: close() refuses all requests from now on, and stop_child() asks the database to stop.
  void close();
  void stop_child();
  bool running() const { return child_ != nullptr; }
  void kill();

 private:
  enum class State { Asleep, Starting, Running, Stopping, Backoff, Closed };
  enum class Reason { Sleep, Crash, FailedWake, FailedRestart };  // for stopping

  // What became known of one child.
  struct Report {
    std::optional<std::string> status;  // its line: "ready", or why not
    std::optional<services::End> end;
  };
  static Task<> read_status(Fd pipe, std::shared_ptr<Report> report);

  void start_child(bool restart);
  void try_start(bool restart);
  void start_failed(const std::string& outcome);
  void stop_after(Reason reason);
  void take_end();
  bool step(Dependents& dependents);
  bool step_starting();
  bool step_running(Dependents& dependents);
  bool step_stopping(Dependents& dependents);
  bool exit_noticed() const;
  bool keeps_crashing();
  [[noreturn]] void give_up(const std::string& failure);

  Executor loop_;
  Settings settings_;
  std::shared_ptr<bool> asked_ = std::make_shared<bool>(false);  // a request wants it awake
  std::shared_ptr<services::ServiceState> database_;

  State state_ = State::Asleep;
  services::Deadline deadline_;  // of the state
  bool restart_ = false;         // Starting: after a crash
  Reason reason_ = Reason::Sleep;
  bool dependents_gone_ = false;  // Stopping: it's the database's turn

  std::unique_ptr<services::GuestChild> child_;
  std::shared_ptr<Report> report_;
  bool been_up_ = false;
  std::optional<Notice> notice_;
  std::deque<services::Clock::time_point> crashes_;
  services::Deadline paged_out_;  // the unused moment for which memory was asked back
};

}  // namespace kivo::postgres
