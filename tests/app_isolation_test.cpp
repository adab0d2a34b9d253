// What apps can't do: see or reach what isn't theirs, take the whole machine, outlive their end.
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/syscall.h>

#include <cstring>

#include "common/beside.h"
#include "common/thread.h"
#include "runtime/compute/apps.h"
#include "tests/compute.h"

namespace kivo {
namespace {

TEST_F(Compute, AppsSeeNothingOfTheMachine) {
  start();
  files::atomic_write(folder / "marker", "secret");
  const std::string marker = (folder / "marker").string();
  for (auto [what, code, expected] : std::vector<std::tuple<const char*, std::string, std::string>>{
           {"files", "list('/')", ".kivo app bin dev etc lib lib64 proc tmp usr"},
           {"processes", "list('/proc').match(/\\d+/g).length", "2"},
           {"a file", "read('" + marker + "')", "NotFound"},
           {"through the first process", "read('/proc/1/root" + marker + "')", "PermissionDenied"},
           {"through our own root", "read('/../../../.." + marker + "')", "NotFound"},
           {"the host process's environment", "read('/proc/1/environ')", "PermissionDenied"},
           {"its memory", "read('/proc/1/mem')", "PermissionDenied"},
           {"its arguments", "read('/proc/1/cmdline').replaceAll('\\0', '')", ""},
           {"settings of the kernel", "touch('/proc/sys/kernel/core_pattern')", "PermissionDenied"},
           {"namespaces, mounts, tracing", "[[272, 1 << 28], [165], [101, 16, 1]].map((c) => call(...c))",
            "-1,-1,-1"},
           {"raw packets", "[17, 2 ** 32 + 17].map((family) => call(41, family, 3, 0))", "-1,-1"},
           {"a change for itself", "write('/bin/sh')", "changed"},
           {"secrets in the environment",
            "Object.keys(Deno.env.toObject()).filter((n) => n.startsWith('KIVO'))", ""}})
    EXPECT_EQ(inside(code), expected) << what;
  EXPECT_EQ(program->end(), 0);
  start();
  EXPECT_EQ(inside("read('/bin/sh').length > 100000"), "true") << "the next start has the old files";
  EXPECT_EQ(program->end(), 0);
}

TEST_F(Compute, AppsReachOnlyWhatIsListed) {
  start();
  http::Router router;
  router.on("GET", "/",
            [](http::Request&) -> Task<http::Response> { co_return http::reply(200, "another server"); });
  http::Server other(loop, router);
  http::Listener listener({"127.0.0.1", 0});
  const std::string its_port = std::to_string(listener.address().port), ours = std::to_string(port);
  other.serve(std::move(listener));
  const auto refused = AnyOf("ECONNREFUSED", "ECONNRESET", "EPIPE", "ENOTFOUND");
  EXPECT_EQ(inside("fetch(Deno.env.get('VOVERAZE_URL') + '/auth/v1/health').then((a) => a.status)"), "200");
  EXPECT_EQ(inside("dial('HOST.internal', " + ours + ").then((a) => a.slice(0, 9))"), "{\"error\":");
  for (const std::string& code : {"dial('host.internal', " + its_port + ")",
                                  "dial('127.0.0.1', " + its_port + ")", "dial('127.0.0.1', " + ours + ")",
                                  "dial('10.0.0.1', " + ours + ")", std::string("dial('1.1.1.1', 443)"),
                                  "dial('localhost', " + its_port + ")", "dial('other.test', " + ours + ")"})
    EXPECT_THAT(inside(code), refused) << code;
  EXPECT_EQ(program->end(), 0);
}

// The process of one app, asked directly.
class AppProcess {
 public:
  explicit AppProcess(const fs::path& folder, const std::vector<compute::Outbound>& ways = {}) {
    const compute::App app{"tool", "deno", folder / "tool"};
    const compute::Layer layer = compute::prepare_app(app, {},
                                                      {.directory = folder / "compute",
                                                       .cache = folder / "cache",
                                                       .runtimes = COMPUTE_RUNTIMES,
                                                       .environment = {}});
    http::Listener listener({"127.0.0.1", 0});
    address = listener.address();
    const Fd socket = listener.release();
    Pipe input = make_pipe(), output = make_pipe();
    process =
        start({.program = beside("kivo-wasm"),
               .arguments = {"compute-guest", "tool"},
               .descriptors = {{0, input.read.get()}, {2, 2}, {3, socket.get()}, {4, output.write.get()}}});
    std::string settings;
    for (const auto& [name, value] : compute::guest_of(app, layer, "test", 256, ways).configuration)
      settings += name + std::string(1, '\0') + value + std::string(1, '\0');
    control = std::move(input.write);
    reports = std::move(output.read);
    files::write(control, settings + std::string(1, '\0'));
  }
  std::string evaluate(Loops& loop, const std::string& code) const {
    auto ask = [](http::Address app, std::string code) -> Task<std::string> {
      http::Client client;
      http::Response response =
          co_await client.send(app, {.method = "POST", .target = "/eval", .body = code});
      co_return co_await response.body.text();
    };
    return loop.run(ask(address, code));
  }
  char report() const {
    char byte = 0;
    return ::read(reports.get(), &byte, 1) == 1 ? byte : 0;
  }

  http::Address address;
  Child process;
  Fd control, reports;
};

// Sends a request that may never be answered.
void provoke(Loops& loop, http::Address app, const std::string& code) {
  auto send = [](http::Address to, std::string code) -> Task<> {
    http::Client client;
    co_await client.send(to, {.method = "POST", .target = "/eval", .body = code});
  };
  try {
    loop.run(at_most(std::chrono::milliseconds(500), send(app, code)));
  } catch (const Error&) {
  }
}

TEST_F(Compute, HostileAppsEndInTimeAndLeaveNothing) {
  for (const char* code : {"for (;;);", "shell('while :; do (while :; do :; done) & done'); 1",
                           "for (let i = 0; i < 9; i++) shell(`trap '' 1 2 3 15; while :; do :; done`); 1",
                           "Deno.addSignalListener('SIGTERM', () => {}); 1"})
    for (const char* order : {"\2", "", "kill"}) {  // to sleep, to stop, and what comes without an order
      AppProcess app(folder);
      ASSERT_EQ(app.report(), 1);
      provoke(loop, app.address, code);
      std::set<pid_t> left = below(app.process.id());
      EXPECT_LE(left.size(), 260u) << code;
      const auto begin = Clock::now();
      if (*order == 'k')
        app.process.kill();
      else if (*order)
        files::write(app.control, order);
      else
        app.control.reset();
      EXPECT_EQ(app.process.wait().code, 0);
      while (!left.empty() && Clock::now() - begin < std::chrono::seconds(20)) {
        std::erase_if(left, has_ended);
        usleep(1000);
      }
      EXPECT_LT(Clock::now() - begin, std::chrono::seconds(3)) << code << *order;
      EXPECT_TRUE(left.empty()) << code;
    }
}

// A network of our own, where all addresses lead here that begin with 93, and a private one. The machine
// itself is 93.0.0.1.
void enter_test_network(const fs::path& hosts) {
  if (unshare(CLONE_NEWNET | CLONE_NEWNS) < 0 ||
      mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) < 0 ||
      mount(hosts.c_str(), "/etc/hosts", nullptr, MS_BIND, nullptr) < 0)
    throw Error::system("no network for the test");
  const Fd any(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  for (auto [name, text] : {std::pair{"lo", "127.0.0.1"}, {"lo:1", "93.0.0.1"}, {"lo:2", "10.9.9.9"}}) {
    ifreq device{};
    std::strcpy(device.ifr_name, name);
    std::memcpy(&device.ifr_addr, &host::Address::parse_host(text)->v4, sizeof(sockaddr_in));
    ioctl(any.get(), SIOCSIFADDR, &device);
    device.ifr_flags = IFF_UP;
    ioctl(any.get(), SIOCSIFFLAGS, &device);
  }
}

TEST_F(Compute, PublicAddressesArePublicOnes) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can make the network";
  files::atomic_write(folder / "hosts",
                      "127.0.0.1 localhost\n93.184.216.34 public.test\n10.9.9.9 private.test\n"
                      "10.9.9.9 mixed.test\n93.184.216.34 mixed.test\n93.0.0.1 own.test\n");
  fs::permissions(folder / "hosts", fs::perms(0644));
  Thread("network", [&] {
    enter_test_network(folder / "hosts");
    Loops own(1);
    http::Router router;
    router.on("GET", "/",
              [](http::Request&) -> Task<http::Response> { co_return http::reply(200, "outside"); });
    http::Server server(own, router, {.only_loopback = false});
    http::Listener listener({"0.0.0.0", 0});
    const std::uint16_t there = listener.address().port;
    server.serve(std::move(listener));
    AppProcess app(folder, {{compute::any_public, there, host::Address::loopback(0)}});
    EXPECT_EQ(app.report(), 1);
    auto dial = [&](const std::string& name, int to) {
      return app.evaluate(own, "dial('" + name + "', " + std::to_string(to) + ")");
    };
    for (const char* name : {"public.test", "mixed.test", "93.184.216.34"})
      EXPECT_EQ(dial(name, there), "outside") << name;
    for (const char* name : {"private.test", "10.9.9.9", "own.test", "93.0.0.1", "127.0.0.1", "localhost"})
      EXPECT_THAT(dial(name, there), AnyOf("ENOTFOUND", "ECONNRESET", "EPIPE")) << name;
    EXPECT_EQ(dial("public.test", there + 1), "ECONNREFUSED");
  }).join();
}

TEST_F(Compute, AMemoryHogEndsItself) {
  const std::string share = "call(9, 0, 8 << 20, 3, 0x8021, -1, 0)";  // 8 MB, filled
  for (const std::string& code :
       {std::string("const all = []; for (;;) all.push(new Uint8Array(1 << 24).fill(1))"),
        "for (let i = 0; i < 50; i++) " + share,
        "for (let i = 0; i < 50; i++) call(11, " + share + " + 4096, (8 << 20) - 4096)",  // which unmaps most
        "call(157, 4, 0); for (let i = 0; i < 50; i++) " + share,  // by a process that hides its mappings
        // by one whose name looks like a line of what the kernel tells
        std::string(
            "call(157, 15, Deno.UnsafePointer.value(Deno.UnsafePointer.of(new TextEncoder().encode("
            "'RssAnon: 0\\0')))); const all = []; for (;;) all.push(new Uint8Array(1 << 24).fill(1))")}) {
    AppProcess app(folder);
    ASSERT_EQ(app.report(), 1);
    provoke(loop, app.address, code);
    EXPECT_EQ(app.process.wait().code, 1) << code;
  }
}

TEST_F(Compute, MemoryThatProcessesShareCountsOnce) {
  files::atomic_write(folder / "node/index.js", R"(
const kept = Buffer.alloc(140 << 20, 7), {execFile} = require('child_process');
const start = (count, done) => count ? execFile('/bin/true', () => start(count - 1, done)) : done();
require('http').createServer((q, a) => start(300, () => a.end(`still ${kept[1]}`))).listen(8080))");
  start({"--compute-app", "node=node:" + (folder / "node").string()});
  EXPECT_EQ(ask("node/"), "still 7");
  EXPECT_EQ(program->end(), 0);
}

TEST_F(Compute, WhatTheKernelCountsForAUserIsLeftToOthers) {
  AppProcess app(folder);
  ASSERT_EQ(app.report(), 1);
  EXPECT_EQ(app.evaluate(loop, "[...Array(100)].filter(() => call(253) >= 0).length"), "16");  // inotify_init
  EXPECT_EQ(app.evaluate(loop, "read('/proc/self/limits').match(/open files +(\\d+)/)[1]"), "768");
}

TEST_F(Compute, ARequestCallsASleepOff) {
  AppProcess app(folder);
  ASSERT_EQ(app.report(), 1);
  Thread client("client", [&] {
    app.evaluate(loop, "count = -1000, new Promise((done) => { globalThis.go_on = done; })");
  });
  while (app.evaluate(loop, "count") != "-1000") {
  }
  files::write(app.control, "\2");
  usleep(50'000);
  files::write(app.control, "\3");
  EXPECT_EQ(app.report(), 2);
  app.evaluate(loop, "go_on()");
  client.join();
  EXPECT_FALSE(app.process.status());
  files::write(app.control, "\2");
  EXPECT_EQ(app.process.wait().code, 0);
}

}  // namespace
}  // namespace kivo
