#include "runtime/services/service.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/post.hpp>
#include <csignal>
#include <utility>

#include "common/error.h"
#include "common/fd.h"
#include "common/http/client.h"
#include "runtime/services/say.h"

namespace kivo::services {
namespace {

using std::chrono::seconds;

constexpr seconds stop_limit{30};
constexpr seconds crash_window{60};
constexpr size_t crash_limit = 3;

std::string text(seconds time) { return std::to_string(time.count()) + "s"; }

}  // namespace

Service::Service(Executor loop, ServicePlan plan)
    : loop_(std::move(loop)),
      plan_(std::move(plan)),
      state_(ServiceState::make(
          plan_.name, [this] { boost::asio::post(loop_, [this] { wanted_ = true; }); },
          [loop = loop_] { boost::asio::post(loop, [] {}); })),  // the loop looks at the deadlines anew
      wanted_(always_runs() || plan_.starts_at_once) {}

void Service::start_if_due() {
  if (wanted_ && guest_ && state_->status() == Status::Sleeping) {
    wanted_ = false;  // a guest that can't turn back any more ends, and the request asks again
    guest_->ask(Request::StayAwake);
  }
  if (!wanted_ || guest_ || state_->status() == Status::Closed) return;
  wanted_ = false;
  state_->set_status(Status::Waking);
  within("starting " + plan_.name, [&] { guest_ = plan_.launch([this](End how) { end(std::move(how)); }); });
  if (plan_.app) {
    ready_ = false;
    return guest_->on_report([this](Report report) { hear(report); });
  }
  if (!plan_.readiness) return state_->set_status(Status::Awake);

  Readiness readiness = plan_.readiness();
  ready_limit_ = readiness.limit;
  ready_deadline_ = Clock::now() + ready_limit_;
  probe_stop_ = Signal();
  boost::asio::co_spawn(loop_, wait_until_ready(readiness, probe_stop_), boost::asio::detached);
}

void Service::refuse_waiting() {
  if (!wanted_ || guest_ || !state_->in_use()) return;
  wanted_ = always_runs();
  state_->fail_start();
  boost::asio::co_spawn(loop_, send_away(), boost::asio::detached);
}

void Service::hear(Report report) {
  if (report == Report::Ready) ready_ = true;
  if (state_->status() == (report == Report::Ready ? Status::Waking : Status::Sleeping)) {
    stop_deadline_.reset();
    state_->set_status(Status::Awake);
  }
}

Task<> Service::wait_until_ready(Readiness readiness, Signal stop) {
  http::Client client({.connect_time = seconds(5), .head_time = seconds(5)});
  while (!stop.raised()) {
    try {
      http::Request request{.target = readiness.path};
      request.headers.set("Connection", "close");
      http::Response response = co_await client.send(readiness.address, std::move(request));
      if (response.status == 200) break;
    } catch (const Error&) {
      // not yet
    }
    co_await sleep_for(std::chrono::milliseconds(100));
  }
  if (stop.raised()) co_return;
  ready_deadline_.reset();
  state_->set_status(Status::Awake);
}

void Service::check(Clock::time_point now) {
  if (stop_deadline_ && now >= *stop_deadline_) {
    say(plan_.label + " did not stop within " + text(stop_limit) + "; killing it");
    kill();
  }
  if (ready_deadline_ && now >= *ready_deadline_) {
    say(plan_.label + " was not ready within " + text(ready_limit_) +
        "; stopping it, and refusing its requests");
    state_->fail_start();
    stop(SIGTERM);
  }
  const Status next = plan_.app ? Status::Sleeping : Status::Stopping;
  if (!plan_.idle_limit || !state_->try_sleep(*plan_.idle_limit, next)) return;
  const std::string idle = " after " + text(*plan_.idle_limit) + " without requests; the next one ";
  if (plan_.app) {
    say(plan_.label + " goes to sleep" + idle + "wakes it");
    stop_deadline_ = Clock::now() + stop_limit;
    guest_->ask(Request::Sleep);
  } else {
    say("stopping " + plan_.label + idle + "starts it");
    stop(SIGTERM);
  }
}

Deadline Service::next_deadline() const {
  Deadline idle;
  if (plan_.idle_limit) idle = state_->idle_deadline(*plan_.idle_limit);
  return earliest({stop_deadline_, ready_deadline_, idle});
}

void Service::make_way(bool crashed) {
  if (!guest_) return;
  if (!stop_deadline_ && !killed_) {
    say("stopping " + plan_.label + " for the database's " + (crashed ? "crash" : "sleep"));
    stop(SIGTERM);
  }
  if (crashed) kill();
}

void Service::close() { state_->set_status(Status::Closed); }

void Service::stop(int signal) {
  if (!guest_) return;
  probe_stop_.raise();
  ready_deadline_.reset();
  state_->set_status(Status::Stopping);
  if (!killed_) stop_deadline_ = Clock::now() + stop_limit;
  plan_.app ? guest_->ask(Request::Sleep) : guest_->stop(signal);
}

void Service::kill() {
  if (!guest_ || killed_) return;
  guest_->kill();
  killed_ = true;
  stop_deadline_.reset();
}

void Service::end(End how) {
  const bool asked = stop_deadline_ || killed_ || state_->status() == Status::Closed;
  const bool good = killed_ || (how.failure.empty() &&
                                std::count(plan_.good_codes.begin(), plan_.good_codes.end(), how.code));
  probe_stop_.raise();
  ready_deadline_.reset();
  stop_deadline_.reset();
  guest_.reset();
  killed_ = false;
  wanted_ = always_runs();
  if (asked) {
    if (!good) say(plan_.label + " " + how.text() + " while stopping");
    state_->set_status(Status::Asleep);
  } else if (plan_.app && !ready_) {
    say(plan_.label + " " + how.text() + " before it was ready; refusing its requests");
    state_->fail_start();
  } else {
    crashed(how);
  }
  boost::asio::co_spawn(loop_, send_away(), boost::asio::detached);
}

// Requests that no guest will take would wait at the listener until they time out. One that found the service
// awake may still be on its way there.
Task<> Service::send_away() {
  while (!guest_ && (!wanted_ || state_->status() == Status::Closed) && state_->in_use()) {
    pollfd requests = {plan_.listener, POLLIN, 0};
    while (poll(&requests, 1, 0) > 0 && Fd(accept(plan_.listener, nullptr, nullptr))) {
    }
    co_await sleep_for(std::chrono::milliseconds(100));
  }
}

void Service::crashed(const End& how) {
  const auto now = Clock::now();
  crashes_.push_back(now);
  while (now - crashes_.front() > crash_window) crashes_.pop_front();
  if (crashes_.size() < crash_limit) {
    say(plan_.label + " ended unexpectedly (" + how.text() + "); restarting it");
    wanted_ = true;  // for requests that it hasn't answered, and those that wait at its listener
    state_->set_status(Status::Asleep);
  } else {
    say(plan_.label + " keeps crashing (3 times in 60s, now it " + how.text() + "); refusing its requests");
    crashes_.clear();
    wanted_ = false;
    failed_ = !plan_.app;
    state_->fail_start();
  }
}

}  // namespace kivo::services
