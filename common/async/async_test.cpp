#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <boost/asio/this_coro.hpp>
#include <future>
#include <thread>

#include "common/async/blocking.h"
#include "common/async/lock.h"
#include "common/async/loops.h"
#include "common/async/permits.h"
#include "common/async/signal.h"
#include "common/async/watched.h"
#include "common/error.h"

namespace kivo {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

template <class T>
std::string code_of(Loops& loops, Task<T> task) {
  try {
    loops.run(std::move(task));
    return "none";
  } catch (const Error& error) {
    return error.code();
  }
}

TEST(Loops, GivesResultsAndExceptionsOfTasksAndBlockingWork) {
  Loops loops(2);
  auto work = [](int number) -> Task<std::string> {
    auto here = std::this_thread::get_id();
    auto there = co_await blocking([] { return std::this_thread::get_id(); });
    if (here == there || here != std::this_thread::get_id()) throw Error("wrong thread");
    if (number < 0) co_await blocking([] { throw Error("negative", "negative"); });
    co_return std::to_string(number);
  };
  EXPECT_EQ(loops.run(work(7)), "7");
  EXPECT_EQ(code_of(loops, work(-1)), "negative");
}

TEST(Loops, DropsWhatStillRunsButWaitsForBlockingWork) {
  std::atomic<bool> dropped = false, finished = false;
  struct Mark {
    std::atomic<bool>& flag;
    ~Mark() { flag = true; }
  };
  auto wait = [&](Signal never) -> Task<> {
    Mark mark{dropped};
    co_await never.wait();
  };
  std::promise<void> begun;
  auto block = [&]() -> Task<> {
    std::string memory = "of the task";
    co_await blocking([&] {
      begun.set_value();
      std::this_thread::sleep_for(20ms);
      finished = memory == "of the task";
    });
  };
  Tasks tasks;
  {
    Loops loops(2);
    tasks.start(loops.thread(0), "wait", wait({}));
    tasks.start(loops.thread(0), "block", block());
    begun.get_future().wait();
    for (int i = 0; i < 1000; ++i) tasks.start(loops.next(), "hardly begin", sleep_for(1h));
  }
  EXPECT_EQ(tasks.running(), 0u);
  EXPECT_TRUE(dropped);
  EXPECT_TRUE(finished);
}

TEST(Loops, DoesBlockingWorkWhereThreadsHaveRunOut) {
  auto scenario = [] {
    Loops loops(1);
    // Root has no such limit.
    if (getuid() == 0 && setuid(65534) != 0) _exit(2);
    const rlimit none = {0, 0};
    setrlimit(RLIMIT_NPROC, &none);
    auto work = []() -> Task<int> { co_return co_await blocking([] { return 7; }); };
    _exit(loops.run(work()) == 7 && loops.run(work()) == 7 ? 0 : 1);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(scenario(), testing::ExitedWithCode(0), "");
}

TEST(Tasks, StopEndsAllAndErrorsArePrinted) {
  Loops loops(2);
  Tasks tasks;
  std::atomic<int> cleaned = 0;
  auto endless = [&]() -> Task<> {
    try {
      while (true) co_await sleep_for(1h);
    } catch (...) {
      ++cleaned;
      throw;
    }
  };
  auto failing = []() -> Task<> {
    co_await sleep_for(0s);
    throw Error("no such project");
  };
  testing::internal::CaptureStderr();
  for (int i = 0; i < 10; ++i) tasks.start(loops.next(), "endless", endless());
  loops.run(tasks.stop(1ms));
  tasks.start(loops.next(), "look up", failing());
  loops.run(tasks.join());
  EXPECT_EQ(tasks.running(), 0u);
  EXPECT_EQ(cleaned, 10);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "look up: no such project\n");
}

TEST(Tasks, EndWhenTheyWereAbortedBeforeTheyBegan) {
  Loops loops(2);
  Tasks tasks;
  auto start = [&]() -> Task<> {
    tasks.start(co_await boost::asio::this_coro::executor, "wait", sleep_for(1h));
    std::thread([&] { tasks.abort(); }).join();  // comes first: this thread goes on when we have ended
  };
  loops.run(start());
  EXPECT_NO_THROW(loops.run(at_most(10s, tasks.join())));
}

TEST(Signal, EndsWaits) {
  Loops loops(2);
  Signal stop;
  auto forever = []() -> Task<int> {
    co_await sleep_for(1h);
    co_return 1;
  };
  auto quick = []() -> Task<int> { co_return 1; };
  EXPECT_EQ(code_of(loops, at_most(1ms, forever())), "timed_out");
  EXPECT_EQ(loops.run(at_most(1h, quick())), 1);
  EXPECT_EQ(loops.run(until(stop, quick())), 1);

  auto ended = std::async(std::launch::async, [&] { return code_of(loops, until(stop, forever())); });
  auto waited = std::async(std::launch::async, [&] { loops.run(stop.wait()); });
  stop.raise();
  EXPECT_EQ(ended.get(), "cancelled");
  waited.get();
  EXPECT_EQ(code_of(loops, until(stop, forever())), "cancelled");

  // An abortion from outside reaches the task within, whose own limit still lies ahead.
  EXPECT_EQ(code_of(loops, at_most(1ms, at_most(1h, forever()))), "timed_out");
}

TEST(ReadWriteLock, LetsInReadersTogetherAndWritersInTheirTurn) {
  Loops loops(1);
  ReadWriteLock lock;
  std::vector<std::string> order;
  auto enter = [&](std::string name, bool write) -> Task<> {
    auto guard = write ? co_await lock.write() : co_await lock.read();
    order.push_back(name);
    co_await sleep_for(0s);
    order.push_back(name + " leaves");
  };
  auto give_up = [&]() -> Task<> { co_await at_most(1ms, lock.write()); };

  auto scenario = [&]() -> Task<> {
    auto first = co_await lock.read();
    (co_await lock.read()).release();  // at once
    Tasks tasks;
    Executor here = co_await boost::asio::this_coro::executor;
    tasks.start(here, "w", enter("w", true));
    tasks.start(here, "impatient", give_up());
    tasks.start(here, "r1", enter("r1", false));
    tasks.start(here, "r2", enter("r2", false));
    co_await sleep_for(5ms);
    EXPECT_THAT(order, testing::IsEmpty());  // a writer waits, so nobody overtakes it
    first.release();
    co_await tasks.join();
  };
  testing::internal::CaptureStderr();
  loops.run(scenario());
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "impatient: Timed out after 1 ms\n");
  EXPECT_THAT(order, ElementsAre("w", "w leaves", "r1", "r2", "r1 leaves", "r2 leaves"));
}

TEST(ReadWriteLock, ExcludesAcrossThreads) {
  Loops loops(4);
  ReadWriteLock lock;
  int shared = 0;
  auto add = [&]() -> Task<> {
    for (int i = 0; i < 500; ++i) {
      auto guard = co_await lock.write();
      ++shared;
    }
  };
  Tasks tasks;
  for (int i = 0; i < 8; ++i) tasks.start(loops.next(), "add", add());
  loops.run(tasks.join());
  EXPECT_EQ(shared, 4000);
}

TEST(Watched, EndsWhenACheckRefusesHoweverItSaysSo) {
  Loops loop(1);
  const Checkpoint checks[] = {[]() -> Task<> { throw Error("unwanted"); },
                               []() -> Task<> { co_await sleep_for(0s), throw Error("unwanted"); }};
  for (const Checkpoint& check : checks) try {
      loop.run(watched(check, sleep_for(10s)));
      ADD_FAILURE() << "it went on";
    } catch (const Error& error) {
      EXPECT_EQ(error.message(), "unwanted");
    }
}

// Whoever has used most waits longest.
TEST(Permits, AreSharedOutAmongTargetsAndTheirClients) {
  Loops loops(1);
  Permits places(1);
  std::vector<std::string> order;
  const auto use = [&](std::string target, std::string client) -> Task<> {
    const auto place = co_await places.take(target, client);
    order.push_back(target + client);
    co_await sleep_for(target == "b" ? 300ms : client == "1" ? 20ms : 0ms);
  };
  auto first = places.try_take();
  Tasks tasks;
  for (const auto& [target, client] : std::initializer_list<std::pair<const char*, const char*>>{
           {"a", "1"}, {"a", "1"}, {"a", "2"}, {"a", "2"}, {"b", "1"}, {"b", "1"}})
    tasks.start(loops.next(), "use", use(target, client));
  loops.run(sleep_for(20ms));
  first.reset();
  loops.run(tasks.join());
  EXPECT_THAT(order, ElementsAre("a1", "b1", "a2", "a2", "a1", "b1"));
}

// Else somebody could stop all who have been there for long.
TEST(Permits, GiveWhoComesLaterNoAdvance) {
  Loops loops(1);
  Permits places(1);
  std::string order;
  const auto use = [&](std::string client) -> Task<> {
    const auto place = co_await places.take("", client);
    order += client;
    co_await sleep_for(client == "a" ? 200ms : 300ms);
  };
  Tasks tasks;
  for (int i = 0; i < 3; ++i) tasks.start(loops.next(), "use", use("a"));
  loops.run(sleep_for(300ms));
  for (int i = 0; i < 3; ++i) tasks.start(loops.next(), "use", use("b"));
  loops.run(tasks.join());
  EXPECT_EQ(order, "aababb");
}

TEST(Permits, LeaveSomeToOthers) {
  Loops loops(1);
  Permits places(3, 2);
  auto first = places.try_take("a"), second = places.try_take("a");
  EXPECT_FALSE(places.try_take("a"));
  Tasks tasks;
  tasks.start(loops.next(), "wait", [](Permits& places) -> Task<> { co_await places.take("a"); }(places));
  loops.run(sleep_for(20ms));
  {
    const auto of_other = places.try_take("b");
    EXPECT_TRUE(of_other);
    EXPECT_FALSE(places.try_take("c"));
  }
  EXPECT_EQ(tasks.running(), 1u);
  first.reset();
  loops.run(tasks.join());
  EXPECT_TRUE(places.try_take("a"));

  Permits sure(1, 1, 1);
  const auto all = sure.try_take("a"), more = sure.try_take("b");
  EXPECT_TRUE(more);
  EXPECT_FALSE(sure.try_take("b") || sure.try_take());
}

TEST(Permits, GoToWhoeverHasNoneAsWellAsToTheNextInTurn) {
  Loops loops(1);
  Permits places(3, 2, 1);
  std::vector<Permits::Permit> held = {places.try_take("a"), places.try_take("b")};
  auto of_c = places.try_take("c");
  const auto take = [&](std::string target) -> Task<> { held.push_back(co_await places.take(target)); };
  Tasks tasks;
  for (const char* target : {"a", "c"}) tasks.start(loops.next(), "take", take(target));
  loops.run(sleep_for(20ms));
  of_c.reset();
  loops.run(at_most(5s, tasks.join()));
}

}  // namespace
}  // namespace kivo
