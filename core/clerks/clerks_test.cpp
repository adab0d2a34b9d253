/*
 * Puts SQL questions to clerks and checks two things: a question that runs over its time is ended
 * without costing the others, and the child processes that extra questions bring go away again.
 * Both tests drive one loop, ask through ask(), which gives failures as text, and stop the clerks
 * at their end.
 */
#include "core/clerks/clerks.h"

#include <gtest/gtest.h>

#include <fstream>
#include <set>
#include <thread>

#include "common/async/loops.h"
#include "common/error.h"

namespace kivo::clerks {
namespace {

using namespace std::chrono_literals;

Task<std::string> ask(Clerks& clerks, std::string project, std::string sql, Duration time) {
  try {
    Clerk clerk = co_await clerks.take(std::move(project));
    auto answer = co_await clerk.ask(clerk::LogQuery{.window = {}, .most = 1 << 20}, std::move(sql), time);
    co_return co_await answer.text.text();
  } catch (const Error& error) {
    co_return error.code() + ": " + error.message();
  }
}

TEST(Clerks, WhatTakesTooMuchCostsItsOwnQuestionOnly) {
  Loops loop(1);
  Clerks clerks;
  std::optional<std::string> endless;
  // The recursion has no end condition, so count(*) has no last row to reach and the limit of 2
  // seconds must end it.
  const std::string count =
      "with recursive c(x) as (select 1 union all select x + 1 from c) select count(*) from c";
  Tasks tasks;
  tasks.start(loop.next(), "endless", store(ask(clerks, "a", count, 2s), endless));
  for (int i = 0; i < 3; i++)
    EXPECT_EQ(loop.run(ask(clerks, i % 2 ? "a" : "b", "select 1 as one", 900ms)), R"([{"one":1}])");
  // Still empty here, so the short questions, the one for "a" (i = 1) included, were answered
  // beside the endless one.
  EXPECT_FALSE(endless);
  loop.run(tasks.join());
  EXPECT_EQ(endless, "too_much: This took longer than 2 seconds and was ended");
  EXPECT_EQ(loop.run(ask(clerks, "a", "select missing", 5s)), "refused_sql: no such column: missing");
  loop.run(clerks.stop());
}

// The children of this process.
std::set<int> processes() {
  std::set<int> all;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::ifstream children(thread.path() / "children");
    for (int id; children >> id;) all.insert(id);
  }
  return all;
}

TEST(Clerks, OnlyTheProjectsOwnWaitForMore) {
  Loops loop(1);
  Clerks clerks;
  loop.run(ask(clerks, "a", "select 1", 5s));
  const std::set<int> waiting = processes();
  EXPECT_EQ(waiting.size(), 1u);
  for (const char* project : {"a", ""}) loop.run(ask(clerks, project, "select 1", 5s));
  // Processes end in their own time: this looks up to 500 times, 10 ms apart, so for some 5
  // seconds.
  for (int i = 0; i < 500 && processes() != waiting; i++) std::this_thread::sleep_for(10ms);
  EXPECT_EQ(processes(), waiting);
  loop.run(clerks.stop());
}

}  // namespace
}  // namespace kivo::clerks
