// Apps that people bring along, run by the finished program.
#include "tests/compute.h"

#include "common/beside.h"

namespace kivo {
namespace {

TEST_F(Compute, AppsAnswerAndSleep) {
  fs::create_directories(folder / "plain");
  files::atomic_write(folder / "plain/main.ts", "Deno.serve(() => new Response('by itself'))");
  start({"--compute-app", "node=node:" + (folder / "node").string(), "--compute-env", "tool:GREETING=it's",
         "--compute-app", "plain=deno:" + (folder / "plain").string(), "--compute-idle-stop", "1"});
  const auto begin = Clock::now();
  EXPECT_EQ(ask("tool/a"), "/a 1 it's");
  EXPECT_LT(Clock::now() - begin, std::chrono::seconds(5));  // much less when the machine has time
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

// What compute/image/build.sh makes of any directory.
TEST_F(Compute, ImagesRunTheirCommand) {
  const fs::path tree = folder / "tree", image = folder / "image";
  fs::create_directories(tree / "www");
  files::atomic_write(tree / "www/page", "a page");
  fs::copy_file("/usr/bin/busybox", tree / "busybox");
  auto build = [&](const std::string& words) {
    return std::system(
        (IMAGE_BUILDER " " + words + " >/dev/null 2>" + (folder / "refusal").string()).c_str());
  };
  ASSERT_EQ(build(tree.string() + " " + image.string() + " /busybox httpd -f -p 8080 -h '/www'"), 0);
  start({"--compute-app", "image=image:" + image.string()});
  EXPECT_EQ(ask("image/page"), "a page");
  EXPECT_EQ(program->end(), 0);

  std::string header = files::read(tree / "busybox", 1 << 22).substr(0, 64);
  header[18] = char(183);
  files::atomic_write(tree / "foreign", header);
  EXPECT_NE(build(tree.string() + " " + image.string() + " /foreign"), 0);
  EXPECT_THAT(files::read(folder / "refusal", 1000),
              HasSubstr("foreign is made for arm64, and this machine has x86-64"));

  files::atomic_write(image / "blobs/init", header);
  auto file = [](const char* name) { return Json{name, 64, 1, 0100755, 0, 0, "init"}; };
  const Json kivo = {".kivo", 0, 1, 040755, 0, 0, {file("config"), file("init")}};
  files::atomic_write(image / "fs.json", json::to_text({{"version", 3}, {"fsroot", Json::array({kivo})}}));
  Program refused(arguments(
      {"--db-url", "postgres://a:b@127.0.0.1:1/c", "--compute-app", "image=image:" + image.string()}));
  refused.wait_for("--compute-app image: its programs are made for arm64, and this machine has x86-64");
  EXPECT_EQ(refused.wait(), 1);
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

TEST_F(Compute, OrdinaryUsersHaveAppsToo) {
  if (geteuid() != 0) GTEST_SKIP() << "all other tests show it";
  constexpr uid_t nobody = 65534;
  const fs::path home = folder / "home", runtimes = home / "runtimes", own = home / "kivo-wasm";
  fs::permissions(folder, fs::perms(0755));
  fs::permissions(folder / "tool/main.ts", fs::perms(0644));
  fs::create_directories(runtimes / "deno");
  fs::copy(COMPUTE_RUNTIMES "/deno", runtimes / "deno", fs::copy_options::recursive);
  fs::copy_file(beside("kivo-wasm"), own);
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
  http::Router router;
  router.on("GET", "/",
            [](http::Request&) -> Task<http::Response> { co_return http::reply(200, "a registry"); });
  http::Server registry(loop, router);
  http::Listener listener({"127.0.0.1", 0});
  const std::string registry_port = std::to_string(listener.address().port);
  registry.serve(std::move(listener));
  Pipe input = make_pipe(), readiness = make_pipe();
  const Json configuration = {
      {"jwt_secret", secret},
      {"db_password", password},
      {"gateway_token", token},
      {"auth_env", Json::object()},
      {"function_api_url", "http://p.localhost:8080"},
      {"function_runtime", COMPUTE_RUNTIMES},
      {"function_env", {{"GREETING", "hello"}, {"PORT", "9000"}}},
      {"function_outbound", {"localhost:" + registry_port}},
      {"functions", Json::array({Json{{"name", "greet"}, {"path", folder / "tool"}}})}};
  files::write(input.write, json::to_text(configuration) + "\n");
  program.emplace(arguments({"--compute-app", "node=node:" + (folder / "node").string(), "--desktop",
                             "--data-dir", folder / "db", "--db-listen", "off"}),
                  std::map<int, int>{{0, input.read.get()}, {3, readiness.write.get()}}, "",
                  Place{.directory = folder / "project"});
  readiness.write.reset();
  const Json ready = json::parse(files::read(readiness.read, 20'000));
  EXPECT_EQ(ready["capabilities"]["compute"], true);
  port = port_in(ready["http"]);
  EXPECT_EQ(ask("greet/a", "", token), "/a 1 hello");
  EXPECT_EQ(ask("greet/eval", "Deno.env.get('VOVERAZE_URL')", token), "http://p.localhost:8080");
  EXPECT_EQ(ask("node/b", "", token), "node /b");
  EXPECT_EQ(ask("greet/eval", "dial('localhost', " + registry_port + ")", token), "a registry");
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

struct Machines : Compute {
  void SetUp() override {}  // they need no container
};

// The same program, which carries an emulator: what apps keep in memory outlives their sleep.
TEST_F(Machines, SleepWithTheirMemory) {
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

}  // namespace
}  // namespace kivo
