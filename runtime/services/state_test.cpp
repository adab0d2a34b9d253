/*
 * Tests ServiceState with requests on threads of their own while the test's thread plays the
 * owner. The wake and release callbacks only count, so a test sets each status itself. Waiting for
 * a count of wakes is how it knows that a request has got as far as its wait for the service.
 */
#include "runtime/services/state.h"

#include <gtest/gtest.h>

#include <atomic>

#include "common/async/loops.h"
#include "common/async/signal.h"
#include "common/error.h"

namespace kivo::services {
namespace {

using namespace std::chrono_literals;

// A request on another thread: "served", or the code of its refusal.
class Request {
 public:
  Request(Loops& loops, std::shared_ptr<ServiceState> state)
      : thread_([this, &loops, state] { outcome_ = loops.run(visit(state)); }) {}
  // To be called exactly once: the thread can be joined only once, and destroying it unjoined
  // would end the program.
  std::string outcome() {
    thread_.join();
    return outcome_;
  }

 private:
  static Task<std::string> visit(std::shared_ptr<ServiceState> state) {
    try {
      Hold hold = co_await state->use();
      co_return "served";
    } catch (const Error& error) {
      co_return error.code();
    }
  }
  // Declared before thread_, whose function writes to it, so it exists when the thread starts.
  std::string outcome_;
  std::thread thread_;
};

struct ServiceStateTest : testing::Test {
  void wait_for(std::atomic<int>& count, int value) {
    while (count < value) std::this_thread::sleep_for(1ms);
  }
  std::atomic<int> wakes = 0, releases = 0;
  std::shared_ptr<ServiceState> state = ServiceState::make(
      "database", [this] { ++wakes; }, [this] { ++releases; });
  Loops loops{2};
};

TEST_F(ServiceStateTest, RequestsWakeASleepingServiceOnceAndWaitForIt) {
  // Whichever comes first asks for the wake. The other one finds that asked for, or the service
  // awake, so wakes stays at 1.
  Request first(loops, state), second(loops, state);
  wait_for(wakes, 1);
  state->set_status(Status::Waking);
  state->set_status(Status::Awake);
  EXPECT_EQ(first.outcome(), "served");
  EXPECT_EQ(second.outcome(), "served");
  EXPECT_EQ(wakes, 1);
  EXPECT_GE(releases, 1);
}

TEST_F(ServiceStateTest, AFailedStartRefusesThoseWhoWaitedAndNobodyElse) {
  Request early(loops, state);
  // use() notes the failure count before it calls wake, so early is certain to be among those
  // refused.
  wait_for(wakes, 1);
  state->set_status(Status::Waking);
  state->fail_start();
  EXPECT_EQ(early.outcome(), "service_unavailable");

  Request late(loops, state);
  wait_for(wakes, 2);
  state->set_status(Status::Awake);
  EXPECT_EQ(late.outcome(), "served");
}

TEST_F(ServiceStateTest, AnUnusedServiceMaySleepAndAUsedOneNot) {
  state->set_status(Status::Awake);
  std::optional<Hold> hold = state->try_hold();
  ASSERT_TRUE(hold);
  EXPECT_FALSE(state->idle_deadline(1h));
  // Even a limit of 0 s doesn't let a service sleep while it is held.
  EXPECT_FALSE(state->try_sleep(0s, Status::Stopping));

  hold.reset();
  const auto now = Clock::now();
  EXPECT_GT(*state->idle_deadline(1h), now);
  // The deadline is the end of the hold plus 1 h, and that end came no later than now.
  EXPECT_LE(*state->idle_deadline(1h), now + 1h);
  EXPECT_FALSE(state->try_sleep(1h, Status::Stopping));
  EXPECT_TRUE(state->try_sleep(0s, Status::Stopping));
  EXPECT_FALSE(state->try_hold());
}

TEST_F(ServiceStateTest, ARequestWaitsForTheEndOfAStopAndThenWakes) {
  state->set_status(Status::Stopping);
  Request request(loops, state);
  // Holds whether or not the request has arrived yet, as Stopping never leads to a wake.
  EXPECT_EQ(wakes, 0);
  state->set_status(Status::Asleep);
  wait_for(wakes, 1);
  state->set_status(Status::Awake);
  EXPECT_EQ(request.outcome(), "served");
}

TEST_F(ServiceStateTest, NothingOpensAClosedService) {
  state->set_status(Status::Awake);
  state->set_status(Status::Closed);
  state->set_status(Status::Awake);
  state->fail_start();
  EXPECT_EQ(state->status(), Status::Closed);
  EXPECT_EQ(Request(loops, state).outcome(), "service_unavailable");
}

}  // namespace
}  // namespace kivo::services
