/*
 * Turns an event loop that moves the database and the services on after events, and leaves once
 * they have ended or the end is forced. Clients get in through `open`, which follows the
 * migrations: `database_is_up` leads there for the embedded database, `prepare_database` for an
 * external one. An orderly end drains the proxies first, then stops the services, then the
 * database. `shutdown_`, `draining_` and `forced_` tell the loop how far that has come, and
 * `attempt` turns an exception into such an end.
 */
#include "runtime/run/supervisor.h"

#include <algorithm>
#include <boost/asio/post.hpp>
#include <csignal>

#include "common/error.h"
#include "common/json.h"
#include "runtime/run/ports.h"
#include "runtime/services/say.h"

namespace kivo::run {
namespace {

using services::Clock;
using services::say;
using services::Service;
using services::Status;

// Counted from the first call of `end`. Once it has passed, what still runs is killed.
constexpr std::chrono::seconds shutdown_limit{30};

}  // namespace

Supervisor::Supervisor(boost::asio::io_context& loop, Started run, std::optional<Fd> readiness)
    : loop_(loop), run_(std::move(run)), readiness_(std::move(readiness)) {}

int Supervisor::run() {
  if (!run_.tier) prepare_database();
  while (true) {
    advance();
    // Asked before the deadline is checked, so a run that has just ended in order isn't forced at
    // the last moment. `check_deadline` may set `forced_`, which is then acted on in the same
    // turn.
    if (shutdown_ && finish()) return failed_ ? 1 : 0;
    check_deadline();
    if (forced_) return force();
    // Worked out anew each turn, since `advance` can change what is due. Without a deadline only
    // an event wakes the loop.
    if (services::Deadline next = next_deadline())
      loop_.run_one_until(*next);
    else
      loop_.run_one();
    // Takes the other events that are ready too, so that one `advance` answers them together.
    loop_.poll();
  }
}

// A failure is told, and ends the run in order.
void Supervisor::attempt(const std::function<void()>& action) {
  try {
    action();
  } catch (const std::exception& error) {
    say(error.what());
    failed_ = true;
    // During a shutdown another call of `end` would count as the second signal and force the exit,
    // so a later failure only changes the exit status.
    if (!shutdown_) end(SIGTERM);
  }
}

void Supervisor::advance() {
  const auto now = Clock::now();
  if (run_.tier)
    attempt([this] {
      if (run_.tier->advance(*this) == postgres::Tier::Notice::FirstUp) database_is_up();
    });
  // An external database has no state to ask and counts as awake.
  const Status database = run_.tier ? run_.tier->state()->status() : Status::Awake;
  const bool may_start = !shutdown_ && !migrations_ && database == Status::Awake;
  for (const auto& service : run_.table->services()) {
    if (may_start) attempt([&] { service->start_if_due(); });
    if (database == Status::Asleep) service->refuse_waiting();  // what woke it for them has failed
    service->check(now);
    // A failure sticks and makes the exit status 1, but doesn't end the run here.
    failed_ |= service->failed();
  }
}

// Called inside `attempt`, so what is thrown here ends the run.
void Supervisor::database_is_up() {
  auto jobs = postgres::missing_migrations(run_.table->migrations(), run_.data_dir);
  if (jobs.empty()) return open();
  auto database = run_.tier->state()->try_hold();
  if (!database) throw Error("starting the migrations: the database is not running");
  auto done = [this](const std::string& failure) {
    migrations_.reset();
    // Here a failed migration ends the run, unlike in `prepare_database`, where it is only told.
    attempt([&] { failure.empty() ? open() : throw Error(failure); });
  };
  migrations_ = std::make_unique<postgres::Migrations>(loop_.get_executor(), std::move(jobs), run_.data_dir,
                                                       std::move(*database), done);
}

// One that isn't ours. What fails there needn't matter to the other services.
void Supervisor::prepare_database() {
  // A copy, since jobs are erased from it: those whose label isn't in `unprepared`.
  std::vector<services::MigrationJob> jobs = run_.table->migrations();
  std::erase_if(jobs, [&](const services::MigrationJob& job) {
    return std::count(run_.unprepared.begin(), run_.unprepared.end(), job.label) == 0;
  });
  auto done = [this](const std::string& failure) {
    if (!failure.empty()) say(failure);
    // Cleared before `advance`, which starts no service while this is set.
    migrations_.reset();
    advance();  // services that always run start before clients are served
    attempt([this] { open(); });
  };
  if (jobs.empty()) return done("");
  // The data directory and the hold on the database stay empty, as both belong to the embedded
  // one.
  migrations_ =
      std::make_unique<postgres::Migrations>(loop_.get_executor(), std::move(jobs), "", std::nullopt, done);
}

void Supervisor::open() {
  // Migrations may finish after the end has begun, and `end` would no longer stop proxies that are
  // opened then.
  if (shutdown_) return;
  within("starting the proxy", [this] {
    // The ports and the readiness descriptor are given away here, so this works once per run.
    proxies_ = open_ports(std::move(run_.ports), std::exchange(readiness_, {}), run_.table->troubles());
  });
  // Set only after the ports are open. Had that failed, `end` would find no proxies to stop, and
  // `finish` would wait for a drain that never comes.
  draining_ = true;
}

services::Deadline Supervisor::next_deadline() {
  services::Deadline next = shutdown_ ? services::Deadline(shutdown_->deadline) : std::nullopt;
  if (run_.tier) next = services::earliest({next, run_.tier->next_deadline(keep_awake())});
  for (const auto& service : run_.table->services())
    next = services::earliest({next, service->next_deadline()});
  return next;
}

void Supervisor::end(int signal) {
  if (shutdown_) {
    say("second signal; exiting now");
    forced_ = signal;
    return;
  }
  say("shutting down");
  shutdown_ = {signal, Clock::now() + shutdown_limit};
  if (run_.tier) run_.tier->close();
  for (const auto& service : run_.table->services()) service->close();
  // Before the ports are open there is nothing to drain. Otherwise the services run on until the
  // proxies are done, as requests in progress may still need them.
  if (!proxies_) return stop_services();
  proxies_->stop([this] {
    // Posted, so that it is an event of `loop_`, after which `run` makes another turn and sees
    // `draining_` cleared.
    boost::asio::post(loop_, [this] {
      draining_ = false;
      stop_services();
    });
  });
}

void Supervisor::stop_services() {
  for (const auto& service : run_.table->services()) service->stop(shutdown_->signal);
}

std::vector<std::string> Supervisor::running() const {
  std::vector<std::string> names;
  for (const auto& service : run_.table->services())
    if (service->up()) names.push_back(service->plan().name);
  return names;
}

// Lets the database go last. True when all have ended.
bool Supervisor::finish() {
  if (draining_ || !running().empty()) return false;
  migrations_.reset();
  // Reached again on later turns until the database has ended, so it has to bear repeated calls.
  if (run_.tier) run_.tier->stop_child();
  return !run_.tier || !run_.tier->running();
}

int Supervisor::force() {
  for (const auto& service : run_.table->services()) service->kill();
  migrations_.reset();
  if (run_.tier) run_.tier->kill();
  // SIGTERM, which is 15, gives 143.
  return 128 + *forced_;
}

void Supervisor::check_deadline() {
  if (!shutdown_ || forced_ || Clock::now() < shutdown_->deadline) return;
  std::vector<std::string> names = running();
  if (run_.tier && run_.tier->running()) names.push_back("database");
  if (draining_) names.push_back("proxy");
  std::sort(names.begin(), names.end());
  say("shutdown deadline passed; still running: " + Json(names).dump() +
      ", proxy draining: " + (draining_ ? "true" : "false"));
  // Forces the exit as a second signal would, with a status made from the signal that began the
  // shutdown.
  forced_ = shutdown_->signal;
}

bool Supervisor::keep_awake() {
  const auto& services = run_.table->services();
  // One running service without an idle limit is enough; those with a limit don't count.
  return std::any_of(services.begin(), services.end(),
                     [](const auto& service) { return service->up() && !service->plan().idle_limit; });
}

// One after the other for a sleep, all at once after a crash.
bool Supervisor::stop(bool crashed) {
  for (const auto& service : run_.table->services()) {
    // Skipping those that are down lets repeated calls work through the list: with two up, the
    // first is asked until it is down, then the second. The result is true as long as one is still
    // up.
    if (!service->up()) continue;
    service->make_way(crashed);
    if (!crashed) break;
  }
  return !running().empty();
}

}  // namespace kivo::run
