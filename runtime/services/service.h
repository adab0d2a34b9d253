// One service of the run. Its guest starts when a request asks for it, stops when nobody has used it for
// a while, and starts anew after a crash. Without an idle limit it always runs.
//
// The run's own thread owns the services. After each event it calls start_if_due() and check(), and it
// comes back at next_deadline() at the latest. A service lives as long as the loop runs.
#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/async/signal.h"
#include "common/async/task.h"
#include "common/http/address.h"
#include "runtime/services/guest.h"
#include "runtime/services/state.h"

namespace kivo::services {

// None: never stopped for idleness.
using IdleLimit = std::optional<std::chrono::seconds>;

// A guest is ready when it answers a GET of `path` with 200.
struct Readiness {
  http::Address address;
  std::string path = "/ready";
  std::chrono::seconds limit{300};
};

struct ServicePlan {
  std::string name;   // "postgrest"
  std::string label;  // "PostgREST", for people
  IdleLimit idle_limit;
  Launch launch;
  int listener = -1;                  // where requests wait for the guest to take them
  std::vector<int> good_codes = {0};  // with which a guest may end when it was asked to

  // Starts with the run as well, for it may have left something to do.
  bool starts_at_once = false;

  // Asked for at each start. Without it a started guest counts as ready: its listener is open before.
  std::function<Readiness()> readiness = {};

  // An app: its guest tells when it is ready, and is put to sleep rather than stopped. It starts with the
  // first request even when it has no idle limit, and when it fails that is its own affair.
  bool app = false;
};

class Service {
 public:
  Service(Executor loop, ServicePlan plan);
  Service(const Service&) = delete;

  const ServicePlan& plan() const { return plan_; }
  const std::shared_ptr<ServiceState>& state() const { return state_; }
  bool up() const { return guest_ != nullptr; }
  bool failed() const { return failed_; }  // it has crashed too often

  // Starts the guest if it should run and doesn't. Throws an Error "starting postgrest: ...".
  void start_if_due();

  // Refuses the requests that wait for a start: it can't come, as the database is down.
  void refuse_waiting();

  // Acts on what has become idle or too late by `now`.
  void check(Clock::time_point now);
  Deadline next_deadline() const;

  // The database stops or has crashed, and so does what depends on it.
  void make_way(bool crashed);

  // The end of the run: close() refuses all requests from now on, stop() asks a running guest to end.
  void close();
  void stop(int signal);
  void kill();

 private:
  void hear(Report report);
  void end(End how);
  bool always_runs() const { return !plan_.idle_limit && !plan_.app; }
  void crashed(const End& how);
  Task<> wait_until_ready(Readiness readiness, Signal stop);
  Task<> send_away();

  const Executor loop_;
  const ServicePlan plan_;
  std::shared_ptr<ServiceState> state_;
  std::unique_ptr<GuestRun> guest_;
  std::deque<Clock::time_point> crashes_;
  Deadline stop_deadline_;  // set from the moment when the guest was asked to end
  Deadline ready_deadline_;
  std::chrono::seconds ready_limit_{};
  Signal probe_stop_;
  bool wanted_;
  bool ready_ = false;  // an app's guest, once it has said so
  bool killed_ = false;
  bool failed_ = false;
};

}  // namespace kivo::services
