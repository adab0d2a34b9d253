/*
 * Drives a Service step by step with fake guests and without real waiting: the event loop runs
 * only when a test polls it, and check() is handed a time that may lie in the future. Requests are
 * coroutines that write their outcome to answers. The launch function keeps the callback it is
 * given as end, and a guest has ended only once the test calls that. So a test adds a request,
 * passes a few times, and then looks at the counters and answers.
 */
#include "runtime/services/service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <csignal>

#include "common/error.h"
#include "common/http/client.h"
#include "common/http/server.h"

namespace kivo::services {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// A service whose guests do nothing but note what they are asked.
struct ServiceTest : testing::Test {
  // Never ends by itself, not even after kill(): the test reports that through end.
  struct FakeGuest : GuestRun {
    explicit FakeGuest(ServiceTest& test) : test(test) {}
    void stop(int signal) override { test.signals.push_back(signal); }
    void kill() override { ++test.kills; }
    ServiceTest& test;
  };

  // Each launch replaces end, so it belongs to the latest guest. The launch function refers to the
  // fixture, which therefore has to outlive the service.
  std::unique_ptr<Service> make(IdleLimit idle_limit, std::function<Readiness()> readiness = {}) {
    auto launch = [this](std::function<void(End)> ended) {
      ++starts;
      end = std::move(ended);
      return std::make_unique<FakeGuest>(*this);
    };
    return std::make_unique<Service>(loop.get_executor(), ServicePlan{.name = "rest",
                                                                      .label = "REST",
                                                                      .idle_limit = idle_limit,
                                                                      .launch = launch,
                                                                      .listener = listener.get(),
                                                                      .readiness = readiness});
  }

  // What the run does between two events.
  void pass(Service& service, Clock::duration later = {}) {
    // poll() leaves the loop stopped once it is out of work, and a stopped loop runs nothing until
    // restart().
    loop.restart();
    loop.poll();
    // What these two calls post to the loop runs in the next pass at the earliest, which is why
    // the tests pass several times before they look.
    service.start_if_due();
    service.check(Clock::now() + later);
  }

  // A request, which notes how it ended.
  void visit(Service& service) {
    // State and answers are parameters and not captures: the lambda is gone when visit() returns,
    // while the coroutine keeps its parameters.
    auto request = [](std::shared_ptr<ServiceState> state, std::vector<std::string>& answers) -> Task<> {
      try {
        Hold hold = co_await state->use();
        answers.push_back("served");
      } catch (const Error& error) {
        answers.push_back(error.code());
      }
    };
    boost::asio::co_spawn(loop, request(service.state(), answers), boost::asio::detached);
  }

  // A request that goes on to the guest.
  void ask(Service& service) {
    // Keeps its hold during the whole exchange, so the service stays in use. Only errors of send()
    // are noted.
    auto request = [](std::shared_ptr<ServiceState> state, http::Address address,
                      std::vector<std::string>& answers) -> Task<> {
      Hold hold = co_await state->use();
      try {
        co_await http::Client().send(address, {.target = "/"});
      } catch (const Error& error) {
        answers.push_back(error.code());
      }
    };
    boost::asio::co_spawn(loop, request(service.state(), address, answers), boost::asio::detached);
  }

  boost::asio::io_context loop;
  http::Listener port{http::Address{}};
  // Has to be read before the next member releases the socket from port; members are initialised
  // in the order of their declaration.
  const http::Address address = port.address();
  const Fd listener = port.release();
  std::function<void(End)> end;
  std::vector<std::string> answers;
  std::vector<int> signals;
  int starts = 0, kills = 0;
};

TEST_F(ServiceTest, StartsForARequestAndStopsWhenUnused) {
  auto service = make(0s);
  pass(*service);
  EXPECT_EQ(starts, 0);

  visit(*service);
  // With a limit of 0 s the service may stop as soon as the hold is gone, so these passes cover
  // the start, the answer and the SIGTERM.
  for (int i = 0; i < 3; ++i) pass(*service);
  EXPECT_EQ(starts, 1);
  EXPECT_THAT(answers, ElementsAre("served"));
  EXPECT_THAT(signals, ElementsAre(SIGTERM));
  EXPECT_EQ(service->state()->status(), Status::Stopping);

  visit(*service);  // while it stops
  pass(*service);
  // Still the first answer alone: the second request waits in use() until the guest has ended.
  EXPECT_EQ(answers.size(), 1);
  end({});
  for (int i = 0; i < 3; ++i) pass(*service);
  EXPECT_EQ(starts, 2);
  EXPECT_EQ(answers.size(), 2);
}

TEST_F(ServiceTest, RefusesWhoWaitsForItWhenTheDatabaseStaysAway) {
  auto service = make(1h);
  visit(*service);
  // Polls without start_if_due(), so the request gets as far as its wait and nothing is started.
  loop.poll();
  service->refuse_waiting();
  for (int i = 0; i < 2; ++i) pass(*service);
  EXPECT_THAT(answers, ElementsAre("service_unavailable"));
  EXPECT_EQ(starts, 0);
  visit(*service);
  for (int i = 0; i < 3; ++i) pass(*service);
  EXPECT_THAT(answers, ElementsAre("service_unavailable", "served"));
}

TEST_F(ServiceTest, RunsFromTheStartWithoutAnIdleLimit) {
  auto service = make(std::nullopt);
  pass(*service, 1h);
  EXPECT_TRUE(service->up());
  EXPECT_THAT(signals, IsEmpty());
  service->make_way(true);
  EXPECT_EQ(kills, 1);
  // This end follows a kill that make_way() caused, so it leads to a new start and not to a
  // failure, whatever its code.
  end({.code = 137});
  pass(*service);
  EXPECT_EQ(starts, 2);
  EXPECT_FALSE(service->failed());
}

TEST_F(ServiceTest, RestartsAfterACrashUntilItKeepsCrashing) {
  auto service = make(1h);
  ask(*service);
  // Nobody accepts on the test's listener, so the one request stays open across the crashes. The
  // first two ends each lead to another start; after the third, starts stays at 3.
  for (int crash = 1; crash <= 3; ++crash) {
    for (int i = 0; i < 2; ++i) pass(*service);
    EXPECT_EQ(starts, crash);
    end({.failure = "unreachable"});
  }
  while (answers.empty()) pass(*service);
  // The code comes from the client and not from use(), which the request had long passed.
  EXPECT_THAT(answers, ElementsAre("closed"));
  EXPECT_EQ(starts, 3);
  EXPECT_TRUE(service->failed());

  visit(*service);  // the next request is a new chance
  for (int i = 0; i < 3; ++i) pass(*service);
  EXPECT_EQ(starts, 4);
  EXPECT_THAT(answers, ElementsAre("closed", "served"));
}

TEST_F(ServiceTest, GivesUpOnAGuestThatDoesNotGetReadyOrDoesNotStop) {
  auto service = make(1h, [] { return Readiness{.address = {.port = 1}, .limit = 3s}; });
  visit(*service);
  for (int i = 0; i < 2; ++i) pass(*service);
  EXPECT_EQ(service->state()->status(), Status::Waking);
  // 4 s lies beyond the readiness limit of 3 s: the waiting request is refused and the guest is
  // told to stop.
  pass(*service, 4s);
  pass(*service);
  EXPECT_THAT(answers, ElementsAre("service_unavailable"));
  EXPECT_THAT(signals, ElementsAre(SIGTERM));

  // The fake guest has ignored SIGTERM, and a check 31 s ahead resorts to kill().
  pass(*service, 31s);
  EXPECT_EQ(kills, 1);
}

}  // namespace
}  // namespace kivo::services
