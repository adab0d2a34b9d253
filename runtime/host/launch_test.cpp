/*
 * Starts real guests compiled from WebAssembly and checks what comes back. A test fills a Launch,
 * gives it to start_general_guest and reads the Outcome that join() returns: a status, or an error
 * with its text. Launches that cannot start report through that same Outcome, so the tests need no
 * separate path for them. The last test instead works on the RunningGuest between start and join,
 * while the guest is alive.
 */
#include "runtime/host/launch.h"

#include <gmock/gmock.h>
#include <sys/socket.h>

#include <csignal>
#include <thread>

#include "common/files.h"
#include "runtime/host/address.h"

namespace kivo::host {
namespace {

using testing::HasSubstr;

engine::Module compile(std::string_view bytes, const engine::Settings& settings = engine::plain) {
  return engine::Module::compile({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}, settings);
}
engine::Module program(const std::string& name, const engine::Settings& settings = engine::plain) {
  return compile(files::read(GUESTS "/" + name + ".wasm", 10 << 20), settings);
}
// The length is spelled out because the bytes begin with a NUL, at which a plain C string would
// end.
const std::string nothing("\0asm\1\0\0\0", 8);  // a module without functions

bool has_ipv6() {  // not every machine
  const Address any = *Address::parse("[::1]:0");
  const Fd trial(socket(any.any.sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
  // Port 0 lets the system pick a free one, so a failure means that the address itself cannot be
  // used.
  return bind(trial.get(), &any.any, any.size()) == 0;
}

// The caller owns the descriptor and has to move it into the launch. With port 0 the real port is
// known only after bind, through local_address.
Fd listen_at(const Address& address) {
  Fd made(socket(address.any.sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
  EXPECT_EQ(bind(made.get(), &address.any, address.size()), 0);
  EXPECT_EQ(listen(made.get(), 5), 0);
  return made;
}

TEST(Launch, GuestsFindWhatTheyWereGiven) {
  Launch launch{
      .name = "given",
      .arguments = {"given", "", "two words"},
      .environment = {{"A", "1=2"}, {"KIVO_SIGNAL_FD", "99"}, {"REVID_LISTEN_ADDRS", "x"}, {"B", ""}},
      .read_only_dirs = {{"/", "/"}},
      .file_mappings = {{"/dev/null", "/null"}},
      .program = program("arguments"),
  };
  launch.listeners.push_back(listen_at(Address::loopback(0)));
  launch.listeners.push_back(listen_at(*Address::parse(has_ipv6() ? "[::1]:0" : "127.0.0.1:0")));
  // Has to be read here, as the launch and its listeners are moved away below.
  const std::string addresses =
      local_address(launch.listeners[0].get()).text() + "," + local_address(launch.listeners[1].get()).text();

  testing::internal::CaptureStdout();
  Outcome outcome = start_general_guest(std::move(launch)).join();
  // The two listeners get 5 and 6 in the order they were pushed, and the signals follow at 7.
  // KIVO_SIGNAL_FD=99 and REVID_LISTEN_ADDRS=x from the launch do not reach the guest; the host's
  // own values stand in their place.
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "argument given\nargument \nargument two words\n"
            "variable A=1=2\nvariable B=\n"
            "variable KIVO_LISTEN_FDS=5,6\nvariable REVID_LISTEN_FDS=5,6\nvariable REVID_LISTEN_ADDRS=" +
                addresses + "\nvariable KIVO_SIGNAL_FD=7\nvariable REVID_SIGNAL_FD=7\n");
  EXPECT_FALSE(outcome.error);
  // A guest that exits with 3 has run properly, so the number arrives as a status and the error
  // stays empty.
  EXPECT_EQ(outcome.status, 3);
}

TEST(Launch, WhatCannotStartSaysWhy) {
  // Takes a launch that would work, spoils one thing in it and returns the text of the error, or
  // "none" if the guest ran.
  auto failure = [](auto change) {
    Launch launch{.name = "odd", .program = program("arguments")};
    change(launch);
    Outcome outcome = start_general_guest(std::move(launch)).join();
    return outcome.error ? outcome.error->what() : std::string("none");
  };
  // The explicit length 4 keeps the NUL inside the argument. The message shows it escaped.
  EXPECT_EQ(failure([](Launch& launch) { launch.arguments = {std::string("a\0b\n", 4)}; }),
            "argument or environment entry contains NUL: \"a\\0b\\n\"");
  EXPECT_EQ(failure([](Launch& launch) {
              launch.writable_dirs = {{"/no/such", "/"}};
            }),
            "odd: opening /no/such: No such file or directory");
  // Three paths that end in no file name: the root, a parent step and a trailing slash.
  for (const char* path : {"/", "/tmp/..", "/tmp/"})
    EXPECT_EQ(failure([&](Launch& launch) {
                launch.file_mappings = {{path, "/x"}};
              }),
              "odd: " + std::string(path) + " names no file");
  // Each listener is a socket of its own; it is the repeated guest port that is refused.
  EXPECT_EQ(failure([](Launch& launch) {
              for (int i = 0; i < 2; ++i)
                launch.ports.emplace_back(uint16_t(5432), listen_at(Address::loopback(0)));
            }),
            "guest port 5432 is 0 or mapped more than once");
  EXPECT_EQ(failure([](Launch& launch) { launch.threaded = true; }),
            "odd: a threaded guest must import a shared memory as env.memory");
  EXPECT_EQ(failure([](Launch& launch) { launch.program = compile(nothing); }),
            "failed to find function export `_start`");
  // This guest imports a shared memory, but `threaded` stays false, so nothing provides it.
  EXPECT_THAT(failure([](Launch& launch) { launch.program = program("threads", engine::with_threads); }),
              HasSubstr("env::memory"));
}

TEST(Launch, OneThreadEndsThemAll) {
  auto run = [](const char* way) {
    return start_general_guest({.name = "threads",
                                .arguments = {"threads", way},
                                .program = program("threads", engine::with_threads),
                                .threaded = true})
        .join();
  };
  // The argument picks how the guest ends: by returning, by exiting with 7 or by a trap. In each
  // case join() has to return, whatever the other threads are doing.
  Outcome counted = run("count"), left = run("exit"), trapped = run("trap");
  EXPECT_EQ(counted.status, 0);
  EXPECT_EQ(left.status, 7);
  // ASSERT, because the next line reads the error and must not run without one.
  ASSERT_TRUE(trapped.error);
  EXPECT_THAT(trapped.error->what(), HasSubstr("unreachable"));
}

TEST(Launch, ShowsTheMemoryWhileTheGuestLives) {
  Launch launch{.name = "server", .program = program("web_server")};
  launch.listeners.push_back(listen_at(Address::loopback(0)));
  // Returns before the guest has its memory, hence the loop that waits for it.
  RunningGuest guest = start_general_guest(std::move(launch));
  while (!guest.memory()) std::this_thread::yield();
  // 65536 bytes are one WebAssembly page.
  EXPECT_GE(guest.memory()->size(), 65536u);
  guest.signal(SIGTERM);
  guest.join();
  // After join() the handle stays usable but is empty: no memory, and a signal throws.
  EXPECT_FALSE(guest.memory());
  EXPECT_THROW(guest.signal(SIGTERM), Error);
}

}  // namespace
}  // namespace kivo::host
