#include "common/process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/resource.h>
#include <unistd.h>

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <csignal>
#include <thread>

#include "common/error.h"
#include "common/files.h"

namespace kivo {
namespace {

// What a shell prints with these settings.
std::string output(Command command, const std::string& script) {
  Pipe pipe = make_pipe();
  command.program = "/bin/sh";
  command.arguments = {"-c", script};
  command.descriptors[1] = pipe.write.get();
  Child child = start(command);
  pipe.write.reset();
  std::string text = files::read(pipe.read, 100000);
  EXPECT_TRUE(child.wait().success()) << script;
  return text;
}

TEST(Process, GivesAChildExactlyWhatItsCommandNames) {
  Fd leaky(open("/", O_RDONLY));  // doesn't close on exec
  Pipe one = make_pipe(), two = make_pipe();
  files::write(one.write, "one\n");
  files::write(two.write, "two\n");
  Fd at_20(fcntl(one.read.get(), F_DUPFD_CLOEXEC, 20)), at_21(fcntl(two.read.get(), F_DUPFD_CLOEXEC, 21));
  ASSERT_EQ(at_20.get(), 20);
  ASSERT_EQ(at_21.get(), 21);
  EXPECT_EQ(output({.environment = {{"A", "b c"}}, .directory = "/usr", .descriptors = {{20, 21}, {21, 20}}},
                   "ls /proc/self/fd; head -n1 /proc/self/fd/20; pwd; env"),
            "0\n1\n2\n20\n21\n3\ntwo\n/usr\nA=b c\nPWD=/usr\n");  // 3 is opened by ls
}

TEST(Process, StartsChildrenWithFreshSignals) {
  signal(SIGPIPE, SIG_IGN);
  signal(SIGXFSZ, SIG_IGN);
  signal(SIGINT, SIG_IGN);
  sigset_t blocked, before;
  sigemptyset(&blocked);
  sigaddset(&blocked, SIGTERM);
  pthread_sigmask(SIG_BLOCK, &blocked, &before);
  EXPECT_EQ(output({}, "grep -E 'SigBlk|SigIgn' /proc/self/status"),
            "SigBlk:\t0000000000000000\nSigIgn:\t0000000000000000\n");
  EXPECT_EQ(output({.ignores_stop_signals = true}, "grep SigIgn /proc/self/status"),
            "SigIgn:\t0000000000004002\n");  // 15 and 2
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  signal(SIGINT, SIG_DFL);
}

TEST(Process, KeepsManyDescriptorsToItself) {
  rlimit before, limit;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  const rlimit usual = {256, before.rlim_max};
  setrlimit(RLIMIT_NOFILE, &usual);
  allow_many_descriptors();
  getrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_EQ(limit.rlim_cur, before.rlim_max);
  EXPECT_EQ(output({}, "ulimit -n"), "256\n");
  EXPECT_FALSE(are_descriptors_scarce());
}

TEST(Process, TellsHowAChildEnded) {
  Child exits = start({.program = "/bin/sh", .arguments = {"-c", "exit 3"}});
  EXPECT_EQ(exits.wait().text(), "exit status: 3");
  EXPECT_EQ(exits.status()->code, 3);  // as often as asked

  Pipe control = make_pipe();
  Child waits = start({.program = "/bin/cat", .descriptors = {{0, control.read.get()}}});
  EXPECT_FALSE(waits.status());
  boost::asio::io_context context;
  std::string text;
  boost::asio::co_spawn(
      context, [&]() -> Task<> { text = (co_await waits.ended()).text(); }, boost::asio::detached);
  context.poll();
  EXPECT_EQ(text, "");
  waits.signal(SIGTERM);
  context.run();
  EXPECT_EQ(text, "signal: 15 (SIGTERM)");

  for (const char* program : {"/nowhere", "/dev/null", "/"}) {
    try {
      start({.program = program});
      ADD_FAILURE() << program;
    } catch (const Error& error) {
      EXPECT_EQ(error.number(), std::string(program) == "/nowhere" ? ENOENT : EACCES);
    }
  }
  EXPECT_THROW(start({.program = "/bin/true", .descriptors = {{1 << 30, 0}}}), Error);
}

// The pipe ends when nobody has it any more.
bool closes(const Fd& read_end) {
  pollfd source = {read_end.get(), POLLIN, 0};
  return poll(&source, 1, 10000) == 1 && (source.revents & POLLHUP);
}

// A loop may take news of a descriptor that was just closed for news of the next one.
TEST(Process, WaitsForAChildWithoutHoldingUpTheLoop) {
  namespace asio = boost::asio;
  using asio::posix::stream_descriptor;
  asio::io_context loop(1);
  Pipe first = make_pipe(), second = make_pipe();
  stream_descriptor one(loop, first.read.release()), two(loop, second.read.release());
  Pipe control = make_pipe();
  Child child = start({.program = "/bin/cat", .descriptors = {{0, control.read.get()}}});
  bool ended = false;
  one.async_wait(stream_descriptor::wait_read, [&](auto) {
    two.close();
    asio::co_spawn(loop, child.ended(), [&](const std::exception_ptr&, ExitStatus) { ended = true; });
  });
  two.async_wait(stream_descriptor::wait_read, [](auto) {});
  files::write(first.write, "news");
  files::write(second.write, "news");
  loop.run_for(std::chrono::milliseconds(100));
  EXPECT_FALSE(child.status());
  control.write.reset();
  loop.run();
  EXPECT_TRUE(ended);
}

TEST(Process, KillsAWholeGroup) {
  Pipe alive = make_pipe();
  {
    Child leader = start({.program = "/bin/sh",
                          .arguments = {"-c", "sleep 1000 & exit 0"},
                          .descriptors = {{5, alive.write.get()}},
                          .session = true});
    alive.write.reset();
    EXPECT_TRUE(leader.wait().success());  // its own child runs on
    pollfd source = {alive.read.get(), POLLIN, 0};
    EXPECT_EQ(poll(&source, 1, 0), 0);
  }
  EXPECT_TRUE(closes(alive.read));
}

TEST(Process, ChildrenDieWithTheProcessButNotWithTheThread) {
  if (getenv("PARENT")) {  // this test's own child, which it kills
    Child child = start(
        {.program = "/bin/sleep", .arguments = {"1000"}, .descriptors = {{5, 5}}, .dies_with_us = true});
    close(5);
    files::write(Fd(1), "started");
    child.wait();
  }

  Pipe control = make_pipe();
  Child child;
  std::thread([&] {
    child = start({.program = "/bin/cat", .descriptors = {{0, control.read.get()}}, .dies_with_us = true});
  }).join();
  EXPECT_FALSE(child.status());
  control.write.reset();
  EXPECT_TRUE(child.wait().success());

  Pipe alive = make_pipe(), report = make_pipe();
  Child parent = start({.program = "/proc/self/exe",
                        .arguments = {"--gtest_filter=Process.ChildrenDie*", "--gtest_brief=1"},
                        .environment = {{"PARENT", "1"}},
                        .descriptors = {{1, report.write.get()}, {5, alive.write.get()}}});
  alive.write.reset();
  report.write.reset();
  std::string text;
  for (char letter; !text.ends_with("started") && read(report.read.get(), &letter, 1) == 1;) text += letter;
  EXPECT_TRUE(text.ends_with("started")) << text;
  parent.kill();
  EXPECT_TRUE(closes(alive.read));
}

}  // namespace
}  // namespace kivo
