// Apps that people bring along, run by the finished program: what they can do, and what they can't.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <set>

#include "common/async/runtime.h"
#include "common/files.h"
#include "common/http/client.h"
#include "common/http/server.h"
#include "common/json.h"
#include "common/temporary.h"
#include "common/thread.h"
#include "runtime/compute/apps.h"
#include "tests/program.h"

namespace kivo {
namespace {

namespace fs = std::filesystem;
using testing::AnyOf, testing::HasSubstr, testing::StartsWith;
using Clock = std::chrono::steady_clock;

// Evaluates what it is sent, which is how the tests get around inside.
const char* const tool = R"(
import { connect } from "node:net";
const libc = Deno.dlopen("libc.so.6", {syscall: {parameters: Array(6).fill("i64"), result: "i64"}});
const call = (...n) => Number(libc.symbols.syscall(...[...n, 0, 0, 0, 0, 0].slice(0, 6).map(BigInt)));
const read = (path) => { try { return Deno.readTextFileSync(path); } catch (e) { return e.name; } };
const write = (path) => { try { return Deno.writeTextFileSync(path, "changed"), read(path); } catch (e) { return e.name; } };
const list = (path) => [...Deno.readDirSync(path)].map((e) => e.name).sort().join(" ");
const shell = (text) => new Deno.Command("/bin/sh", {args: ["-c", text]}).spawn();
const dial = (host, port) => new Promise((done) => {
  const socket = connect({host, port}, () => socket.write("GET / HTTP/1.0\r\n\r\n"));
  let text = "";
  socket.on("data", (data) => text += data).on("end", () => done(text.split("\r\n\r\n").pop()));
  socket.on("error", (error) => done(error.code));
});
let count = 0;
export default { async fetch(request) {
  const path = new URL(request.url).pathname;
  if (path == "/eval") return new Response(String(await eval(await request.text())));
  if (path == "/drip") return new Response(new ReadableStream({async start(stream) {
    for (const part of ["one", "two"]) {
      stream.enqueue(new TextEncoder().encode(part));
      await new Promise((done) => setTimeout(done, 300));
    }
    stream.close();
  }}));
  if (path == "/socket") {
    const {socket, response} = Deno.upgradeWebSocket(request);
    socket.onmessage = (message) => socket.send("echo " + message.data);
    return response;
  }
  return new Response(`${path} ${++count} ${Deno.env.get("GREETING")}`);
}};)";

// All that runs below a process, as the machine sees it.
std::set<pid_t> below(pid_t top) {
  std::map<pid_t, pid_t> parents;
  for (const auto& entry : fs::directory_iterator("/proc")) {
    const pid_t id = std::atoi(entry.path().filename().c_str());
    std::ifstream status(entry.path() / "stat");
    std::string text;
    if (id == 0 || !std::getline(status, text)) continue;
    char state;
    std::istringstream rest(text.substr(text.rfind(')') + 1));
    if (rest >> state >> parents[id] && state == 'Z') parents.erase(id);
  }
  std::set<pid_t> found = {top};
  for (size_t before = 0; before != found.size();) {
    before = found.size();
    for (auto [id, parent] : parents)
      if (found.count(parent)) found.insert(id);
  }
  found.erase(top);
  return found;
}

class Compute : public testing::Test {
 protected:
  Compute() {
    fs::create_directories(folder / "tool");
    files::atomic_write(folder / "tool/main.ts", tool);
    fs::create_directories(folder / "node");
    files::atomic_write(folder / "node/index.js",
                        "require('http').createServer((q, a) => a.end('node ' + q.url)).listen(8080)");
  }

  std::vector<std::string> arguments(std::vector<std::string> more) {
    std::vector<std::string> all = {"--cache-dir",   folder / "cache",
                                    "--storage-dir", folder / "files",
                                    "--listen",      "127.0.0.1:0",
                                    "--compute-app", "tool=deno:" + (folder / "tool").string(),
                                    "--compute-app", "node=node:" + (folder / "node").string()};
    all.insert(all.end(), more.begin(), more.end());
    return all;
  }
  void start(std::vector<std::string> more = {}) {
    more.insert(more.end(), {"--db-url", "postgres://a:b@127.0.0.1:1/c"});
    program.emplace(arguments(std::move(more)));
    port = port_in(program->wait_for("listening on http://"));
  }

  std::string ask(const std::string& path, const std::string& body = "", const std::string& token = "") {
    http::Request request{
        .method = body.empty() ? "GET" : "POST", .target = "/compute/v1/" + path, .body = body};
    if (!token.empty()) request.headers.set("x-kivo-desktop-token", token);
    auto send = [](http::Address to, http::Request request) -> Task<std::string> {
      http::Client client;
      http::Response response = co_await client.send(to, std::move(request));
      const std::string text = co_await response.body.text();
      co_return response.status == 200 ? text : std::to_string(response.status) + " " + text;
    };
    return loop.run(send({.port = port}, std::move(request)));
  }
  std::string inside(const std::string& code) { return ask("tool/eval", code); }

  const Temporary folder;
  Runtime loop{1};
  std::optional<Program> program;
  std::uint16_t port = 0;
};

TEST_F(Compute, AppsAnswerAndSleep) {
  fs::create_directories(folder / "plain");
  files::atomic_write(folder / "plain/main.ts", "Deno.serve(() => new Response('by itself'))");
  start({"--compute-env", "tool:GREETING=it's", "--compute-app", "plain=deno:" + (folder / "plain").string(),
         "--compute-idle-stop", "1"});
  const auto begin = Clock::now();
  EXPECT_EQ(ask("tool/a"), "/a 1 it's");
  EXPECT_LT(Clock::now() - begin, std::chrono::seconds(1));
  EXPECT_EQ(ask("tool"), "/ 2 it's");
  EXPECT_EQ(ask("node/b?c"), "node /b?c");
  EXPECT_EQ(ask("plain"), "by itself");

  auto pieces = [](http::Address to) -> Task<int> {
    http::Client client;
    http::Response response = co_await client.send(to, {.target = "/compute/v1/tool/drip"});
    int count = 0;
    while (!(co_await response.body.read()).empty()) ++count;
    co_return count;
  };
  EXPECT_EQ(loop.run(pieces({.port = port})), 2);
  auto talk = [](http::Address to) -> Task<std::string> {
    http::Request request{.target = "/compute/v1/tool/socket"};
    for (auto [name, value] : {std::pair{"Connection", "Upgrade"},
                               {"Upgrade", "websocket"},
                               {"Sec-WebSocket-Version", "13"},
                               {"Sec-WebSocket-Key", "AAAAAAAAAAAAAAAAAAAAAA=="}})
      request.headers.set(name, value);
    http::Client client;
    auto [response, stream] = co_await client.upgrade(to, std::move(request));
    if (!stream) co_return std::to_string(response.status);
    co_await stream.write(std::string("\x81\x82\0\0\0\0hi", 8));
    co_return std::string(co_await stream.read());
  };
  EXPECT_EQ(loop.run(talk({.port = port})),
            "\x81\x07"
            "echo hi");

  program->wait_for("Compute tool goes to sleep after 1s without requests");
  while (!below(program->process().id()).empty()) usleep(1000);
  EXPECT_EQ(ask("tool/a"), "/a 1 it's") << "it has started anew";
  EXPECT_EQ(program->end(), 0);
}

TEST_F(Compute, AppsThatFailAreRefusedAndTriedAgain) {
  fs::create_directories(folder / "broken");
  files::atomic_write(folder / "broken/main.ts", "export default {fetch() {}; this is no program");
  start({"--compute-app", "broken=deno:" + (folder / "broken").string()});
  EXPECT_THAT(ask("broken"), StartsWith("503 "));
  EXPECT_THAT(program->wait_for("compute[broken]: "), HasSubstr("error"));
  program->wait_for("Compute broken exited with code 1 before it was ready");
  EXPECT_THAT(ask("broken"), StartsWith("503 "));
  EXPECT_EQ(ask("tool/a"), "/a 1 undefined") << "others work";
  EXPECT_EQ(program->end(), 0);
}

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
           {"settings of the kernel", "write('/proc/sys/kernel/core_pattern')", "PermissionDenied"},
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

TEST_F(Compute, OrdinaryUsersHaveAppsToo) {
  if (geteuid() != 0) GTEST_SKIP() << "all other tests show it";
  constexpr uid_t nobody = 65534;
  const fs::path home = folder / "home", runtimes = home / "runtimes", own = home / "kivo-wasm";
  fs::permissions(folder, fs::perms(0755));
  fs::permissions(folder / "tool/main.ts", fs::perms(0644));
  fs::create_directories(runtimes / "deno");
  fs::copy(COMPUTE_RUNTIMES "/deno", runtimes / "deno", fs::copy_options::recursive);
  fs::copy_file(KIVO_WASM, own);
  ASSERT_EQ(chown(home.c_str(), nobody, nobody), 0);
  program.emplace(std::vector<std::string>{"--cache-dir", home / "cache", "--storage-dir", home / "files",
                                           "--listen", "127.0.0.1:0", "--db-url",
                                           "postgres://a:b@127.0.0.1:1/c", "--compute-runtimes", runtimes,
                                           "--compute-app", "tool=deno:" + (folder / "tool").string()},
                  std::map<int, int>{}, "", Place{.program = own, .account = Account{nobody, nobody}});
  port = port_in(program->wait_for("listening on http://"));
  EXPECT_EQ(inside("read('/proc/self/uid_map').trim().split(/ +/)"), "0,65534,1");
  EXPECT_EQ(inside("write('/bin/sh')"), "changed");
  EXPECT_EQ(program->end(), 0);
}

// The application's functions, while its own API has the port on which apps listen.
TEST_F(Compute, FunctionsRunBesideAnApiOnPort8080) {
  const std::string token(43, 't');
  fs::create_directories(folder / "project");
  Pipe input = make_pipe(), readiness = make_pipe();
  const Json configuration = {
      {"jwt_secret", secret},
      {"db_password", password},
      {"gateway_token", token},
      {"auth_env", Json::object()},
      {"function_api_url", "http://p.localhost:8080"},
      {"function_runtime", COMPUTE_RUNTIMES},
      {"function_env", {{"GREETING", "hello"}}},
      {"functions", Json::array({Json{{"name", "greet"}, {"path", folder / "tool"}}})}};
  files::write(input.write, json::to_text(configuration) + "\n");
  program.emplace(arguments({"--desktop", "--data-dir", folder / "db", "--db-listen", "127.0.0.1:0"}),
                  std::map<int, int>{{0, input.read.get()}, {3, readiness.write.get()}}, "",
                  Place{.directory = folder / "project"});
  readiness.write.reset();
  const Json ready = json::parse(files::read(readiness.read, 20'000));
  EXPECT_EQ(ready["capabilities"]["compute"], true);
  port = port_in(ready["http"]);
  EXPECT_EQ(ask("greet/a", "", token), "/a 1 hello");
  EXPECT_EQ(ask("greet/eval", "Deno.env.get('VOVERAZE_URL')", token), "http://p.localhost:8080");
  EXPECT_EQ(ask("node/b", "", token), "node /b");
  const char* const greet_the_database = R"(new Promise((done) => {
    const socket = connect({host: "host.internal", port: 5432},
                           () => socket.write(new Uint8Array([0, 0, 0, 8, 4, 210, 22, 47])));
    socket.on("data", (data) => done(data.toString())).on("error", (error) => done(error.code));
  }))";
  EXPECT_EQ(ask("greet/eval", greet_the_database, token), "N");
  for (const char* code : {"dial('127.0.0.1', 443)", "dial('10.0.0.1', 80)", "dial('169.254.169.254', 80)"})
    EXPECT_THAT(ask("greet/eval", code, token), AnyOf("ECONNRESET", "EPIPE")) << code;
  input.write.reset();
  EXPECT_EQ(program->wait(), 0);
  EXPECT_TRUE(fs::exists(folder / "project/compute-cache/greet"));
}

// The process of one app, asked directly.
class AppProcess {
 public:
  explicit AppProcess(const fs::path& folder) {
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
        start({.program = KIVO_WASM,
               .arguments = {"compute-guest", "tool"},
               .descriptors = {{0, input.read.get()}, {2, 2}, {3, socket.get()}, {4, output.write.get()}}});
    std::string settings;
    for (const auto& [name, value] : compute::guest_of(app, layer, "test", 256, {}).configuration)
      settings += name + std::string(1, '\0') + value + std::string(1, '\0');
    control = std::move(input.write);
    reports = std::move(output.read);
    files::write(control, settings + std::string(1, '\0'));
  }
  char report() const {
    char byte = 0;
    return ::read(reports.get(), &byte, 1) == 1 ? byte : 0;
  }

  http::Address address;
  Child process;
  Fd control, reports;
};

// The same program, which carries an emulator: what apps keep in memory outlives their sleep.
TEST_F(Compute, MachinesSleepWithTheirMemory) {
  std::vector<std::string> words =
      arguments({"--db-url", "postgres://a:b@127.0.0.1:1/c", "--compute-idle-stop", "1", "--compute-runtimes",
                 COMPUTE_RUNTIMES, "--compute-env", "tool:GREETING=it's", "--compute-env",
                 "tool:VOVERAZE_URL=always the same"});
  auto run = [&] {
    program.emplace(words, std::map<int, int>{}, "", Place{.program = WITH_MACHINE});
    port = port_in(program->wait_for("listening on http://"));
  };
  run();
  EXPECT_EQ(ask("tool/count"), "1");
  program->wait_for("compute[tool]: the app accepts connections: cold boot ");
  EXPECT_THAT(ask("tool/file?p=/.kivo/config"), HasSubstr("export GREETING='it'\\''s'\n"));
  program->wait_for("Compute tool goes to sleep after 1s without requests");
  program->wait_for("compute[tool]: saved a snapshot in ");
  program->wait_for("compute[tool]: exit 3, traps 0, rotations 0, jit failures 0, NetStats { inbound: ");
  EXPECT_EQ(ask("tool/count"), "2");
  program->wait_for("compute[tool]: the app accepts connections: restore ");
  EXPECT_EQ(program->end(), 0);

  run();  // the end of the run is a sleep, too
  EXPECT_EQ(ask("tool/count"), "3");
  program->wait_for("goes to sleep");
  program->wait_for("exit 3");
  for (const auto& entry : fs::recursive_directory_iterator(folder / "cache/compute/tool"))
    if (entry.path().filename().string().starts_with("snapshot-"))
      fs::resize_file(entry, fs::file_size(entry) - 100);
  EXPECT_EQ(ask("tool/count"), "1");
  program->wait_for("compute[tool]: dropping the snapshot (incomplete frame); booting cold");
  EXPECT_EQ(program->end(), 0);
}

// Sends a request that may never be answered.
void provoke(Runtime& loop, http::Address app, const std::string& code) {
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
    for (const char* order : {"\2", ""}) {  // to sleep, to stop
      AppProcess app(folder);
      ASSERT_EQ(app.report(), 1);
      provoke(loop, app.address, code);
      std::set<pid_t> left = below(app.process.id());
      EXPECT_LE(left.size(), 260u) << code;
      const auto begin = Clock::now();
      if (*order)
        files::write(app.control, order);
      else
        app.control.reset();
      EXPECT_EQ(app.process.wait().code, 0);
      while (!left.empty() && Clock::now() - begin < std::chrono::seconds(20)) {
        std::erase_if(left, [](pid_t id) { return ::kill(id, 0) < 0; });
        usleep(1000);
      }
      EXPECT_LT(Clock::now() - begin, std::chrono::seconds(3)) << code << *order;
      EXPECT_TRUE(left.empty()) << code;
    }
}

TEST_F(Compute, AMemoryHogEndsItself) {
  AppProcess app(folder);
  ASSERT_EQ(app.report(), 1);
  provoke(loop, app.address, "const all = []; for (;;) all.push(new Uint8Array(1 << 24).fill(1))");
  EXPECT_EQ(app.process.wait().code, 1);
}

TEST_F(Compute, ARequestCallsASleepOff) {
  AppProcess app(folder);
  ASSERT_EQ(app.report(), 1);
  Thread client("client",
                [&] { provoke(loop, app.address, "new Promise((done) => setTimeout(done, 400))"); });
  usleep(100'000);
  files::write(app.control, "\2");
  usleep(50'000);
  files::write(app.control, "\3");
  EXPECT_EQ(app.report(), 2);
  client.join();
  EXPECT_FALSE(app.process.status());
  files::write(app.control, "\2");
  EXPECT_EQ(app.process.wait().code, 0);
}

}  // namespace
}  // namespace kivo
