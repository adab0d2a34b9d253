/*
 * Runs the database's child process as a state machine on the loop's thread. Callbacks and
 * read_status() merely note facts in asked_ and in the child's Report; advance() turns them into
 * transitions: first a request to wake, then a child's end, then steps until none is due. Sleep, a
 * crash and a later child that fails to come up share the state Stopping, where reason_ decides
 * what follows. No timer is set here, so the caller has to come back at next_deadline().
 */
#include "runtime/postgres/tier.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <utility>

#include "common/error.h"
#include "common/process.h"
#include "common/text.h"
#include "runtime/postgres/data_dir.h"
#include "runtime/services/say.h"

namespace kivo::postgres {
namespace {

namespace asio = boost::asio;
using namespace std::chrono_literals;
using services::Clock;
using services::say;
using services::Status;

// The messages below spell these limits out as 300s, 30s and 3 times in 60s, so both have to
// change together.
constexpr auto start_limit = 300s, stop_limit = 30s;
constexpr auto crash_window = 60s;
constexpr size_t crash_limit = 3;
const std::string crashing = "postgres keeps crashing (3 times in 60s)";

// Ends the connections that wait for a server which won't come.
void refuse_waiting(const Fd& listener) {
  // With a timeout of 0, poll() tells whether a connection is queued, so accept4() doesn't block
  // on an empty queue. The temporary Fd closes what was accepted at once.
  pollfd waiting = {listener.get(), POLLIN, 0};
  while (poll(&waiting, 1, 0) > 0 && Fd(accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC))) continue;
}

}  // namespace

// Both callbacks hold copies of the executor and of asked_, not this, so a late call can't reach a
// tier that is gone. The second posts an empty handler just to make the loop turn, after which
// advance() is due.
Tier::Tier(Executor loop, Settings settings) : loop_(loop), settings_(std::move(settings)) {
  database_ = services::ServiceState::make(
      "database", [loop, asked = asked_] { asio::post(loop, [asked] { *asked = true; }); },
      [loop] { asio::post(loop, [] {}); });
}

// Blocks without the loop, whose handlers may not run any more: a pidfd becomes readable when its
// process ends. The wait is over after 30 seconds in any case.
Tier::~Tier() {
  if (!child_) return;
  child_->stop();
  const Fd end(int(syscall(SYS_pidfd_open, child_->id(), 0)));
  pollfd ended = {end.get(), POLLIN, 0};
  poll(&ended, 1, std::chrono::milliseconds(stop_limit).count());
}

void Tier::start() { start_child(false); }

// Changes state_ last, so when something here throws, try_start() still chooses the next state.
// PROVISION stays 1 until the database has been up once, so a first start that failed doesn't
// count as provisioned.
void Tier::start_child(bool restart) {
  database_->set_status(Status::Waking);
  Pipe status = make_pipe();
  services::ChildPlan plan{
      .cache_dir = settings_.cache_dir,
      .command = {"postgres-guest"},
      .configuration = {{"DATA_DIR", settings_.data_dir},
                        {"JWT_SECRET", settings_.jwt_secret},
                        {"DB_PASSWORD", settings_.password},
                        {"PROVISION", been_up_ ? "0" : "1"}},
      .descriptors = {{3, settings_.listener.get()}, {4, settings_.lock.get()}, {5, status.write.get()}},
  };
  if (been_up_ && settings_.faults.failing_wakes > 0) {
    --settings_.faults.failing_wakes;
    plan.configuration.emplace_back("TEST_FAIL", "1");
  }
  // Each child has a Report of its own, shared with its callback and its reader. What an earlier
  // child still reports late therefore can't be taken for news of the present one.
  auto report = std::make_shared<Report>();
  child_ =
      std::make_unique<services::GuestChild>(loop_, plan, [report](services::End end) { report->end = end; });
  // The reader takes over the read end. This process's write end closes when status goes out of
  // scope; while it stayed open, the reader wouldn't see the end of the pipe.
  asio::co_spawn(loop_, read_status(std::move(status.read), report), asio::detached);
  report_ = report;
  restart_ = restart;
  state_ = State::Starting;
  deadline_ = Clock::now() + start_limit;
}

// Reads to the end of the pipe, so the child has to close its end before "ready" counts. Whatever
// goes wrong becomes a text other than "ready", which step_starting() and take_end() treat as the
// reason of the failure: "error no room" gives "no room".
Task<> Tier::read_status(Fd pipe, std::shared_ptr<Report> report) {
  asio::posix::stream_descriptor source(co_await asio::this_coro::executor, pipe.release());
  std::string text;
  boost::system::error_code error;
  co_await asio::async_read(source, asio::dynamic_buffer(text, 100'000),
                            asio::redirect_error(asio::use_awaitable, error));
  // For nothing but white space, npos + 1 is 0 and the whole text goes, which leads to the message
  // for an empty one.
  text.erase(text.find_last_not_of(" \t\r\n") + 1);
  if (error && error != asio::error::eof)
    text = "reading the child's status: " + error.message();
  else if (!is_utf8(text))
    text = "reading the child's status: it is not UTF-8";
  else if (text.empty())
    text = "the child ended without saying that Postgres was ready";
  else if (text.starts_with("error "))
    text.erase(0, 6);
  report->status = text;
}

std::optional<Tier::Notice> Tier::advance(Dependents& dependents) {
  if (std::exchange(*asked_, false) && state_ == State::Asleep) {
    say("waking the database");
    try_start(false);
  }
  // Comes before the steps, so that step_stopping() finds child_ empty in the same pass. After a
  // crash with no dependents up, a single call thus goes from Running through Stopping to
  // Starting.
  if (exit_noticed()) take_end();
  while (step(dependents)) {
  }
  return std::exchange(notice_, std::nullopt);
}

// Its line is complete by its end, and says more.
bool Tier::exit_noticed() const {
  return child_ && report_->end && report_->status &&
         (settings_.faults.hold_exit.empty() || std::filesystem::exists(settings_.faults.hold_exit));
}

// What an end means depends on the state it is found in. In Running even code 0 is a crash, as
// nobody asked for it; in Stopping it is expected, and step_stopping() goes on from there.
void Tier::take_end() {
  const services::End end = *report_->end;
  const bool orderly = end.failure.empty() && end.code == 0;
  const std::string outcome = "postgres " + end.text();
  child_.reset();
  switch (state_) {
    case State::Running:
      if (keeps_crashing()) {
        say(outcome + " unexpectedly");
        // Doesn't return, so the restart below is for crashes under the limit.
        give_up(crashing);
      }
      say("postgres exited unexpectedly (" +
          (end.failure.empty() ? "code " + std::to_string(end.code) : end.failure) + "); restarting it");
      database_->set_status(Status::Stopping);
      stop_after(Reason::Crash);
      break;
    case State::Starting:
      start_failed(*report_->status == "ready" ? outcome + " before it was up"
                                               : "postgres did not start: " + *report_->status);
      break;
    case State::Stopping:
      if (reason_ == Reason::Sleep && !orderly) say(outcome + " while stopping");
      break;
    case State::Closed:
      if (!orderly) throw Error(outcome + " during shutdown");
      break;
    case State::Asleep:
    case State::Backoff:
      break;
  }
}

bool Tier::step(Dependents& dependents) {
  switch (state_) {
    case State::Starting:
      return step_starting();
    case State::Running:
      return step_running(dependents);
    case State::Stopping:
      return step_stopping(dependents);
    case State::Backoff:
      if (Clock::now() < *deadline_) return false;
      try_start(true);
      return true;
    case State::Asleep:
    case State::Closed:
      return false;
  }
  return false;
}

bool Tier::step_starting() {
  if (report_->status && *report_->status != "ready") {
    start_failed("postgres did not start: " + *report_->status);
    return true;
  }
  if (Clock::now() >= *deadline_) {
    start_failed("postgres did not come up within 300s");
    return true;
  }
  if (!report_->status) return false;
  if (been_up_) say("the database is awake");
  notice_ = been_up_ ? Notice::AwakeAgain : Notice::FirstUp;
  been_up_ = true;
  state_ = State::Running;
  deadline_.reset();
  database_->set_status(Status::Awake);
  return true;
}

// The idle deadline stands for one unused spell. Kept in paged_out_, it makes the request for
// memory happen once in that spell, and again when a later use has moved the deadline.
bool Tier::step_running(Dependents& dependents) {
  if (auto unused = database_->idle_deadline(1s); unused && unused != paged_out_ && Clock::now() >= *unused) {
    paged_out_ = unused;
    page_out();
  }
  if (!settings_.idle_limit || dependents.keep_awake()) return false;
  if (!database_->try_sleep(*settings_.idle_limit, Status::Stopping)) return false;
  say("stopping the database after " + std::to_string(settings_.idle_limit->count()) +
      "s without use; the next request wakes it");
  stop_after(Reason::Sleep);
  if (settings_.faults.stop_delay > 0ms) deadline_ = Clock::now() + settings_.faults.stop_delay;
  return true;
}

// Works in two phases, told apart by dependents_gone_: first the dependents go, then the database.
// deadline_ changes its meaning with them, from the delay set for tests to the 30 seconds that the
// child has.
bool Tier::step_stopping(Dependents& dependents) {
  if (!dependents_gone_) {
    if (deadline_ && Clock::now() < *deadline_) return false;
    deadline_.reset();
    if (dependents.stop(reason_ == Reason::Crash)) return false;  // their ends bring us back here
    if (reason_ == Reason::Sleep) say("stopping postgres, its dependents gone");
    dependents_gone_ = true;
    deadline_ = Clock::now() + stop_limit;
  }
  if (child_) {
    // Asked again on every pass until the end is noticed. After the kill there is no deadline
    // left, so the message comes once and the child's end is what moves things on.
    child_->stop();
    if (deadline_ && Clock::now() >= *deadline_) {
      say("postgres did not stop within 30s; killing it");
      child_->kill();
      deadline_.reset();
    }
    return false;
  }
  deadline_.reset();
  switch (reason_) {
    case Reason::Sleep:
      say("the database is asleep");
      state_ = State::Asleep;
      database_->set_status(Status::Asleep);
      break;
    case Reason::FailedWake:
      state_ = State::Asleep;
      // The listener stays open while the database is down, so clients already in its queue would
      // otherwise wait on with nobody to answer.
      refuse_waiting(settings_.listener);
      database_->fail_start();
      break;
    case Reason::Crash:
      try_start(true);
      break;
    case Reason::FailedRestart:
      state_ = State::Backoff;
      deadline_ = Clock::now() + 1s;
      break;
  }
  return true;
}

// After a failed wake or restart the dependents' turn is skipped, since they were stopped before
// the earlier sleep or restart. The 30 seconds for the child then begin at once.
void Tier::stop_after(Reason reason) {
  state_ = State::Stopping;
  reason_ = reason;
  dependents_gone_ = reason == Reason::FailedWake || reason == Reason::FailedRestart;
  deadline_.reset();
  if (dependents_gone_) deadline_ = Clock::now() + stop_limit;
}

// Handles a child that couldn't even be started. There is nothing to stop, so it goes straight to
// Backoff for a second or to Asleep, without passing through Stopping.
void Tier::try_start(bool restart) {
  try {
    start_child(restart);
    return;
  } catch (const Error& error) {
    const std::string reason = error.what();
    say(restart ? "restarting postgres failed: starting postgres failed: " + reason
                : "starting the database failed: " + reason + "; refusing its requests");
  }
  if (restart) {
    if (keeps_crashing()) give_up(crashing);
    state_ = State::Backoff;
    deadline_ = Clock::now() + 1s;
  } else {
    state_ = State::Asleep;
    database_->fail_start();
  }
}

// A child that came to nothing. It may still run. A full disk can get room again: the next request tries.
void Tier::start_failed(const std::string& outcome) {
  const std::string trouble = disk_trouble(settings_.data_dir),
                    failure = outcome + (trouble.empty() ? "" : " (the disk: " + trouble + ")");
  if (!been_up_) give_up(failure);
  // With a troubled disk, a restart is treated as a failed wake: the tier falls asleep instead of
  // trying again every second.
  const bool restart = restart_ && trouble.empty();
  if (restart) {
    say("restarting postgres failed: " + failure);
    if (keeps_crashing()) give_up(crashing);
  } else {
    say("waking the database failed: " + failure + "; refusing its requests");
  }
  kill();
  stop_after(restart ? Reason::FailedRestart : Reason::FailedWake);
}

// Counts one more crash, unless the disk is to blame.
bool Tier::keeps_crashing() {
  if (!disk_trouble(settings_.data_dir).empty()) return false;
  // Crashes at 0, 25 and 50 seconds make three and reach the limit. At 0, 25 and 70 the first has
  // dropped out by the third, which leaves two.
  const auto now = Clock::now();
  while (!crashes_.empty() && now - crashes_.front() > crash_window) crashes_.pop_front();
  crashes_.push_back(now);
  return crashes_.size() >= crash_limit;
}

void Tier::give_up(const std::string& failure) {
  close();
  throw Error(failure);
}

// Has to mirror the conditions of step_running(). keep_awake must be what the dependents would
// answer, or a sleep that isn't allowed would give a deadline already past, and the loop would
// spin.
services::Deadline Tier::next_deadline(bool keep_awake) const {
  // An end that a test holds back is looked at again soon.
  if (child_ && report_->end && report_->status && !exit_noticed()) return Clock::now() + 50ms;
  if (state_ != State::Running) return deadline_;
  services::Deadline sleep, unused = database_->idle_deadline(1s);
  if (settings_.idle_limit && !keep_awake) sleep = database_->idle_deadline(*settings_.idle_limit);
  // This moment has been dealt with and lies in the past; left in, it would wake the loop again
  // and again.
  if (unused == paged_out_) unused.reset();
  return services::earliest({sleep, unused});
}

void Tier::page_out() {
  if (child_ && state_ == State::Running) child_->ask(services::Request::PageOut);
}

// Leaves the child running. Its end is still taken by advance(), which throws if it wasn't
// orderly.
void Tier::close() {
  state_ = State::Closed;
  deadline_.reset();
  database_->set_status(Status::Closed);
}

void Tier::stop_child() {
  if (child_) child_->stop();
}

void Tier::kill() {
  if (child_) child_->kill();
}

}  // namespace kivo::postgres
