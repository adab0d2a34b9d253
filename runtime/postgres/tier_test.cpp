/*
 * Drives a Tier with a database in a real child process, while the fixture plays both the run
 * around it and its dependents. until() is the loop of that run: it calls advance(), collects the
 * notices, and lets the loop handle one event or wait for the next deadline. Requests, kills and
 * status changes all go through it, so the tests see the states in the order in which a run would.
 */
#include "runtime/postgres/tier.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <vector>

#include "common/error.h"
#include "common/temporary.h"
#include "runtime/postgres/served.h"

namespace kivo::postgres {
namespace {

using namespace std::chrono_literals;
using services::Status;

// The rest of a run, as far as the tier sees it.
class TierTest : public testing::Test, public Dependents {
 protected:
  // Returns once the first notice is there, so each test begins with a database that has been up.
  // The listener and the lock move into the tier; the port is kept for connecting.
  void start(std::optional<std::chrono::seconds> idle_limit, TierFaults faults = {}) {
    DataDir data = prepare_data_dir(folder_ / "data");
    data_dir_ = data.path;
    Fd listener = listen_anywhere();
    port_ = port_of(listener);
    tier_.emplace(loop_.get_executor(), Tier::Settings{.data_dir = data.path,
                                                       .jwt_secret = std::string(32, 'j'),
                                                       .password = "it's a secret",
                                                       .listener = std::move(listener),
                                                       .lock = std::move(data.lock),
                                                       .cache_dir = {},
                                                       .idle_limit = idle_limit,
                                                       .faults = faults});
    tier_->start();
    EXPECT_EQ(tier_->state()->status(), Status::Waking);
    until([&] { return !notices_.empty(); });
  }

  // What the run does between its events.
  void until(const std::function<bool()>& done) {
    const auto limit = services::Clock::now() + 60s;
    while (!done()) {
      // Ends just this function: after a timeout the calling test goes on to its own checks.
      ASSERT_LT(services::Clock::now(), limit);
      if (auto notice = tier_->advance(*this)) notices_.push_back(*notice);
      // advance() may have brought about what is awaited and left no event behind; waiting for one
      // could then take up the whole minute.
      if (done()) return;
      // An io_context that ran out of work stays stopped, and would return at once without
      // waiting.
      loop_.restart();
      loop_.run_one_until(std::min(limit, tier_->next_deadline(keep_awake_).value_or(limit)));
    }
  }

  // A request that needs the database: what it answers, or why it was refused.
  std::string request(const std::string& statement) {
    std::optional<std::string> answer;
    auto task = [&]() -> Task<> {
      try {
        // Held while the statement runs, so that the database counts as used until its answer is
        // there.
        services::Hold hold = co_await tier_->state()->use();
        answer = ask(connect(port_), statement);
      } catch (const Error& error) {
        answer = "refused";
      }
    };
    boost::asio::co_spawn(loop_, task(), boost::asio::detached);
    until([&] { return answer.has_value(); });
    return answer.value_or("");
  }

  void reach(Status status) {
    until([&] { return tier_->state()->status() == status; });
  }

  bool keep_awake() override { return keep_awake_; }
  // Says "still up" at most once for each time that a test sets dependent_up_, and notes whether
  // it was told of a crash.
  bool stop(bool crashed) override {
    stopped_.push_back(crashed);
    return std::exchange(dependent_up_, false);  // one more pass finds it gone
  }

  Temporary folder_;
  boost::asio::io_context loop_;
  std::optional<Tier> tier_;
  std::filesystem::path data_dir_;
  unsigned short port_ = 0;
  std::vector<Tier::Notice> notices_;
  bool keep_awake_ = false, dependent_up_ = false;
  std::vector<bool> stopped_;
};

TEST_F(TierTest, SleepsWhenUnusedAndWakesForARequest) {
  start(1s, {.failing_wakes = 1});
  EXPECT_THAT(notices_, testing::ElementsAre(Tier::Notice::FirstUp));
  request("create table kept as select 7 as n");

  // Makes stop() answer true once, which keeps the tier in Stopping with its child still running,
  // long enough to look at it.
  dependent_up_ = true;
  reach(Status::Stopping);
  EXPECT_THAT(stopped_, testing::ElementsAre(false));
  EXPECT_TRUE(tier_->running());  // the services go first
  // Stands for the event by which a service's end would be noticed. The tier has no deadline while
  // it waits for dependents, so nothing else would turn the loop.
  boost::asio::post(loop_, [] {});
  reach(Status::Asleep);
  EXPECT_FALSE(tier_->running());
  EXPECT_FALSE(tier_->next_deadline(false));  // nothing wakes the loop any more

  EXPECT_EQ(request("select n from kept"), "refused");  // by the start that fails on purpose
  reach(Status::Asleep);
  EXPECT_EQ(request("select n from kept"), "7");
  EXPECT_THAT(notices_, testing::ElementsAre(Tier::Notice::FirstUp, Tier::Notice::AwakeAgain));

  keep_awake_ = true;
  // Without an idle sleep, the sole deadline left can be that for giving back memory, and it must
  // not be past. None at all counts as a second ahead.
  EXPECT_EQ(tier_->next_deadline(true).value_or(services::Clock::now() + 1s) > services::Clock::now(), true);
  tier_->close();
  EXPECT_EQ(request("select 1"), "refused");
  tier_->stop_child();
  until([&] { return !tier_->running(); });
}

TEST_F(TierTest, RestartsAfterACrashUnlessItKeepsCrashing) {
  start(std::nullopt);
  request("create table kept as select 7 as n");
  for (int crash = 1; crash <= 2; ++crash) {
    tier_->kill();
    // FirstUp is one notice and each restart adds an AwakeAgain: two after the first crash, three
    // after the second.
    until([&] { return notices_.size() == size_t(crash) + 1; });
    EXPECT_EQ(request("select n from kept"), "7");
  }
  EXPECT_THAT(stopped_, testing::ElementsAre(true, true));
  tier_->kill();
  try {
    // Can end by the Error or by the time limit; the latter leads to FAIL().
    until([] { return false; });
    FAIL() << "a third restart";
  } catch (const Error& error) {
    EXPECT_EQ(error.message(), "postgres keeps crashing (3 times in 60s)");
  }
  EXPECT_EQ(tier_->state()->status(), Status::Closed);
}

}  // namespace
}  // namespace kivo::postgres
