// Edge functions: what a call costs against the same handler in a plain Deno, how soon a sleeping one answers
// that has 1,000 prepared files, and how long a deployment takes, from the project too.
//
//   build/functions_benchmark

#include <iostream>
#include <thread>

#include "benchmarks/median.h"
#include "common/error.h"
#include "common/http/server.h"
#include "common/process.h"
#include "core/projects/functions.h"
#include "tests/studio.h"

namespace kivo {
namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// Measures deployed functions in a full application that Bench sets up on this machine, with a
// package registry of its own. The measurements share state and run in a fixed order:
// time_deployment() leaves the function "small" behind, and compare() calls it and starts a plain
// Deno with the program found in the project's folder. Requests go to the gateway with the headers
// that the constructor makes, and ask() and time_of_call() time them. wake() comes last, because
// it stops and starts the project in every round.
double milliseconds_since(Clock::time_point begin) {
  return std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
}

// The arguments are taken by value, so the coroutine's frame keeps them for as long as it is
// suspended. Reading the body to its end makes the time cover the whole answer, not just its head.
Task<int> ask(http::Client client, http::Address to, std::string target, http::Headers headers) {
  http::Response response = co_await client.send(to, {.target = target, .headers = headers});
  co_await response.body.text();
  co_return response.status;
}

// One request after the other; the median, in milliseconds.
Task<double> time_of_call(http::Client client, http::Address to, std::string target, http::Headers headers,
                          int calls) {
  std::vector<double> times;
  for (int i = 0; i < calls; ++i) {
    const auto begin = Clock::now();
    const int status = co_await ask(client, to, target, headers);
    // An error may be answered faster than the function, so it must not count as a time. compare()
    // also relies on this exception to learn that the plain Deno isn't ready.
    if (status != 200) throw Error("it answers " + std::to_string(status));
    times.push_back(milliseconds_since(begin));
  }
  co_return median(times);
}

// time_deployment() appends a comment to this text, so it has to stay valid with "// 0" right
// behind it.
const std::string handler = "Deno.serve(() => new Response('hello'))";

Json source(const std::string& name, Json files) {
  return {{"name", name}, {"entrypoint_path", "index.ts"}, {"files", std::move(files)}};
}
Json file(const std::string& name, const std::string& content) {
  return {{"name", name}, {"content", content}};
}

// A registry with one package, which has 500 files. Each is kept twice: as it came, and compiled.
class Registry {
 public:
  Registry() {
    std::string all;
    // 499 parts and mod.ts make the 500. As mod.ts exports every part again, importing it alone
    // brings in the whole package.
    for (int i = 0; i < 499; ++i) {
      const std::string name = "part" + std::to_string(i);
      add(name + ".ts", "export const " + name + ": number = 1;\n");
      all += "export * from './" + name + ".ts';\n";
    }
    add("mod.ts", all);
    files_["meta.json"] = R"({"scope":"many","name":"files","latest":"1.0.0","versions":{"1.0.0":{}}})";
    // The manifest is turned into text here, so each file must have been added before this line; a
    // later one would be served but not be listed.
    files_["1.0.0_meta.json"] = json::to_text({{"manifest", manifest_}, {"exports", {{".", "./mod.ts"}}}});
    http::Listener listener({"127.0.0.1", 0});
    ::setenv("JSR_URL", ("http://" + listener.address().text() + "/").c_str(), 1);
    // The port was picked by the system and had to be read for JSR_URL before the listener is
    // moved away. From here on another thread reads files_ without a lock, so nothing may be added
    // any more.
    server_.serve(std::move(listener));
  }

 private:
  // The two keys differ: "part0.ts" is kept as "1.0.0/part0.ts", which is how it is asked for, but
  // listed in the manifest as "/part0.ts".
  void add(const std::string& name, const std::string& content) {
    files_["1.0.0/" + name] = content;
    manifest_["/" + name] = {{"size", content.size()},
                             {"checksum", "sha256-" + crypto::to_hex(crypto::sha256(content))}};
  }
  Task<http::Response> answer(http::Request& request) const {
    // What follows the package's name is the key: "/@many/files/1.0.0/mod.ts" looks up
    // "1.0.0/mod.ts", and "/@many/files/meta.json" looks up "meta.json".
    const auto file =
        files_.find(std::string(request.path().substr(std::string_view("/@many/files/").size())));
    if (file == files_.end()) co_return http::reply(404);
    co_return http::reply(200, file->second,
                          file->first.ends_with(".ts") ? "application/typescript" : "application/json");
  }

  std::map<std::string, std::string> files_;
  Json manifest_;
  // Declared after the files and before the server, so that the server is destroyed first, then
  // its loop, and the files only when nobody can ask for them.
  Loops loop_{1};
  http::Server server_{loop_, [this](http::Request& request) { return answer(request); }};
};

struct Bench {
  Bench() {
    // The callback has nothing to do here. Both steps are awaited before the settings are saved
    // and the first function is deployed.
    loop.run(manager.addon().install([]() -> Task<> { co_return; }));
    loop.run(manager.addon().installed());
    loop.run(projects::save_function_settings(app.manager, app.id, true, 0, {}));
    const auto details = loop.run(manager.internal_connections(app.id));
    headers = {{"host", details.api_url.substr(7)},
               {"authorization", "Bearer " + details.anon_key},
               {"apikey", details.anon_key}};
  }

  // Blocks until the deployment has ended, so the caller can time it from outside. Deploying under
  // a name again is how time_deployment() repeats its rounds.
  void deploy(const std::string& name, Json files) {
    loop.run(projects::deploy_function(app.manager, app.id, source(name, std::move(files)), {}, {}));
  }

  // How long it takes, and how long the project's REST service is away meanwhile.
  void time_deployment() {
    std::vector<double> whole, away;
    for (int round = 0; round < 5; ++round) {
      std::atomic<bool> done = false;
      double longest = 0;
      // The main thread is busy running the deployment on the application's loop, so the watcher
      // needs a loop and a client of its own.
      std::thread watcher([&] {
        Loops own(1);
        const http::Client client;
        for (auto last = Clock::now(); !done; std::this_thread::sleep_for(2ms)) {
          // A failed request leaves `last` as it is, so the gap grows until REST answers again:
          // good answers at 100 ms and 340 ms with failures between them make 240 ms. The pause of
          // 2 ms and the request itself are part of every gap, which therefore isn't zero even
          // without an interruption.
          if (own.run(ask(client, gateway, "/rest/v1/", headers)) != 200) continue;
          longest = std::max(longest, milliseconds_since(last));
          last = Clock::now();
        }
      });
      const auto begin = Clock::now();
      // The number of the round makes the source differ each time, so no round deploys the very
      // text of the one before.
      deploy("small", Json::array({file("index.ts", handler + "// " + std::to_string(round))}));
      whole.push_back(milliseconds_since(begin));
      done = true;
      watcher.join();
      // `longest` is a plain double that the watcher writes; it may be read only after the join.
      away.push_back(longest);
    }
    std::cout << "a small function is deployed in " << long(median(whole))
              << " ms (under 5000 is asked), REST is away for " << long(median(away))
              << " ms of that (under 1000 is asked)" << std::endl;
  }

  void compare() {
    const fs::path folder = app.folder / "plain";
    fs::create_directories(folder);
    files::atomic_write(folder / "main.ts", "export default {fetch: () => new Response('hello')}");
    fs::path deno;
    // Takes the Deno that was installed for the project, so both sides run the same program. The
    // check for a regular file passes over directories of that name.
    for (const auto& entry : fs::recursive_directory_iterator(app.folder / "data/projects"))
      if (entry.path().filename() == "deno" && entry.is_regular_file()) deno = entry;
    const std::uint16_t port = http::Listener({"127.0.0.1", 0}).address().port;  // free from here on
    const Child plain =
        start({.program = deno,
               .arguments = {"serve", "--quiet", "-A", folder / "main.ts"},
               .environment = {{"DENO_DIR", folder / "cache"},
                               {"DENO_SERVE_ADDRESS", "tcp:127.0.0.1:" + std::to_string(port)}},
               .dies_with_us = true});
    // Calls until the first 200. While Deno is still starting, the call throws and is tried again
    // 10 ms later.
    while (true) try {
        loop.run(time_of_call(app.client, {.port = port}, "/", {}, 1));
        break;
      } catch (const Error&) {
        std::this_thread::sleep_for(10ms);
      }
    std::vector<double> added;
    for (int round = 0; round < 5; ++round) {
      // Both ways are measured in every round, one right after the other, so that a slower spell
      // of the machine weighs on both and mostly drops out of the difference.
      const double alone = loop.run(time_of_call(app.client, {.port = port}, "/", {}, 1000)),
                   function =
                       loop.run(time_of_call(app.client, gateway, "/functions/v1/small", headers, 1000));
      std::cout << "a call: " << function << " ms, plainly " << alone << " ms" << std::endl;
      // The difference of two medians of 1,000 calls: 0.9 ms through the gateway and 0.6 ms
      // plainly add 0.3 ms.
      added.push_back(function - alone);
    }
    std::cout << "median cost " << median(added) << " ms (at most 0.5 is asked)" << std::endl;
  }

  // The start of a project leaves its functions asleep.
  void wake() {
    // Counting the exports makes the function really use the package; it answers 499, one name
    // from each part.
    deploy("large", Json::array({file("index.ts",
                                      "import * as all from 'jsr:@many/files@1.0.0';\n"
                                      "Deno.serve(() => new Response(String(Object.keys(all).length)))")}));
    const functions::Tree tree = manager.functions(app.id);
    // The folder's name contains the generation, which is known only from the manifest written by
    // the deployment above.
    const fs::path prepared = tree.version(tree.manifest()["large"]["generation"]) / ".kivo-deps";
    std::vector<double> times;
    for (int round = 0; round < 5; ++round) {
      loop.run(manager.stop(app.id));
      loop.run(manager.start(app.id));
      // Just one call, as a second would find the function awake. The median of one time is that
      // time.
      times.push_back(loop.run(time_of_call(app.client, gateway, "/functions/v1/large", headers, 1)));
    }
    std::cout << "a sleeping function with " << std::distance(fs::recursive_directory_iterator(prepared), {})
              << " prepared files answers after " << long(median(times)) << " ms (under 400 is asked)"
              << std::endl;
  }

  // The order of these members matters. The registry sets JSR_URL before the application is made,
  // the two references need the application, and the gateway's address needs the manager.
  Registry registry;
  studio::Application app;
  Loops& loop = app.loop;
  projects::Manager& manager = *app.manager;
  const http::Address gateway = {"127.0.0.1", manager.api_port()};
  http::Headers headers;
};

}  // namespace
}  // namespace kivo

int main() try {
  kivo::Bench bench;
  bench.time_deployment();
  bench.compare();
  bench.wake();
} catch (const std::exception& error) {
  std::cerr << error.what() << std::endl;
  return 1;
}
