// Apps in containers: what a request costs against the same program run plainly, how soon a sleeping one
// answers, and what ten of them take.
//
//   build/compute_benchmark

#include <chrono>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <string>
#include <vector>

#include "benchmarks/median.h"
#include "common/async/loops.h"
#include "common/error.h"
#include "common/files.h"
#include "common/http/client.h"
#include "common/http/server.h"
#include "common/process.h"
#include "common/temporary.h"
#include "tests/program.h"

namespace kivo {
namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

// Runs three measurements one after the other: a request through the proxy against the same app
// under plain deno, the first answer of a sleeping app, and the memory of ten idle ones. Each
// starts the program anew with run, reads its port from what it prints, sends requests with
// time_of_request and ends it. They share one temporary folder, and so the cache and the app's
// source. The limits are printed, while the exit status tells only of errors.
double milliseconds_since(Clock::time_point begin) {
  return std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
}

// Port 0 lets the system choose, which is why callers read the port from the output. The apps
// differ in name alone: with 10 they are app0 to app9, all served from the same folder.
Program run(const Temporary& folder, int apps, const std::string& idle_limit) {
  std::vector<std::string> words = {"--cache-dir",
                                    folder / "cache",
                                    "--storage-dir",
                                    folder / "storage",
                                    "--listen",
                                    "127.0.0.1:0",
                                    "--db-url",
                                    "postgres://a:b@127.0.0.1:1/c",
                                    "--compute-idle-stop",
                                    idle_limit};
  for (int i = 0; i < apps; ++i)
    words.insert(words.end(),
                 {"--compute-app", "app" + std::to_string(i) + "=deno:" + (folder / "app").string()});
  return Program(words);
}

// One request after the other; the median, in milliseconds.
double time_of_request(Loops& loop, http::Address service, const std::string& target, int requests) {
  // The body is read to its end before the clock stops, so a time covers the whole response. Any
  // status but 200 throws, so that quick refusals can't pass for quick answers.
  auto ask = [](http::Address service, std::string target, int requests) -> Task<double> {
    http::Client client;
    std::vector<double> times;
    for (int i = 0; i < requests; ++i) {
      const auto begin = Clock::now();
      http::Response response = co_await client.send(service, {.target = target});
      co_await response.body.text();
      if (response.status != 200) throw Error("the app answers " + std::to_string(response.status));
      times.push_back(milliseconds_since(begin));
    }
    co_return median(times);
  };
  return loop.run(ask(service, target, requests));
}

void compare(const Temporary& folder) {
  Program program = run(folder, 1, "off");
  const http::Address proxy{.port = port_in(program.wait_for("listening on http://"))};
  Loops loop(1);
  // This time is dropped. The request gets the app running, so the measured ones don't pay for its
  // start, and it comes before the search for deno in the cache.
  time_of_request(loop, proxy, "/compute/v1/app0", 1);
  fs::path deno;
  // Finds the deno that the containers use, so that both sides run the same binary. The file check
  // passes over directories of that name.
  for (const auto& entry : fs::recursive_directory_iterator(folder / "cache/compute"))
    if (entry.path().filename() == "deno" && entry.is_regular_file()) deno = entry;
  const std::uint16_t port = http::Listener({"127.0.0.1", 0}).address().port;  // free from here on
  // The same main.ts without a container. DENO_SERVE_ADDRESS hands it the port, and its standard
  // error is passed on so that complaints are seen.
  const Child plain = start({.program = deno,
                             .arguments = {"serve", "--quiet", "-A", folder / "app/main.ts"},
                             .environment = {{"DENO_DIR", folder / "deno"},
                                             {"DENO_SERVE_ADDRESS", "tcp:127.0.0.1:" + std::to_string(port)}},
                             .descriptors = {{2, 2}},
                             .dies_with_us = true});
  // Asks until the plain server is up. A refused connection throws, as does a status other than
  // 200, and both lead to another try 10 ms later.
  while (true) try {
      time_of_request(loop, {.port = port}, "/", 1);
      break;
    } catch (const Error&) {
      usleep(10'000);
    }
  std::vector<double> added;
  for (int round = 0; round < 5; ++round) {
    // The two runs follow each other and never overlap, so they don't compete for the processor. A
    // round gives one difference: 0.45 ms contained and 0.20 plainly add 0.25.
    const double alone = time_of_request(loop, {.port = port}, "/", 2000),
                 contained = time_of_request(loop, proxy, "/compute/v1/app0", 2000);
    std::cout << "a small request: " << contained << " ms, plainly " << alone << " ms" << std::endl;
    added.push_back(contained - alone);
  }
  std::cout << "median cost " << median(added) << " ms (at most 0.3 is asked)" << std::endl;
  program.end();
}

void wake(const Temporary& folder) {
  Program program = run(folder, 1, "1s");
  const http::Address proxy{.port = port_in(program.wait_for("listening on http://"))};
  Loops loop(1);
  std::vector<double> times;
  // The first round starts the app in this new program, the later ones wake it. The median of
  // seven keeps one unusual round from deciding the result.
  for (int round = 0; round < 7; ++round) {
    times.push_back(time_of_request(loop, proxy, "/compute/v1/app0", 1));
    // Without waiting for this message the next request could reach an app that is still awake,
    // and its time would say nothing about waking.
    program.wait_for("goes to sleep");
    usleep(300'000);
  }
  std::cout << "a sleeping app answers after " << long(median(times)) << " ms (under 200 is asked)"
            << std::endl;
  program.end();
}

// In megabytes, of all processes below this one; what they share is divided among them.
long memory_below(pid_t top) {
  long total = 0;
  for (const auto& entry : fs::directory_iterator("/proc")) {
    // Names that aren't numbers, such as meminfo, become 0 and are skipped. The top process itself
    // isn't counted either.
    const pid_t id = std::atoi(entry.path().filename().c_str());
    if (id == 0 || id == top) continue;
    pid_t ancestor = id;
    // Climbs from parent to parent until it meets top or runs out. If 40 is a child of 30 and 30
    // of top, then 40 counts.
    while (ancestor > 1 && ancestor != top) {
      std::ifstream file("/proc/" + std::to_string(ancestor) + "/stat");
      std::string text, state;
      // The stat file reads "id (name) state parent". Dropping all up to the bracket keeps spaces
      // in the name from shifting the fields. If the process has ended meanwhile, nothing can be
      // read and the climb stops at 0.
      std::getline(file, text, ')');
      if (!(file >> state >> ancestor)) ancestor = 0;
    }
    if (ancestor != top) continue;
    // Pss divides a shared page by the number of its users, so ten apps with the same binary don't
    // count it ten times. The word must match whole, which leaves out lines such as Pss_Anon. A
    // file that can't be read adds nothing.
    std::ifstream shares(entry.path() / "smaps_rollup");
    for (std::string word; shares >> word;)
      if (word == "Pss:" && shares >> word) total += std::stol(word);
  }
  return total / 1000;
}

void memory(const Temporary& folder) {
  Program program = run(folder, 10, "off");
  const http::Address proxy{.port = port_in(program.wait_for("listening on http://"))};
  Loops loop(1);
  // One request each gets all ten running, and with the idle limit off none is stopped before
  // memory_below counts them. The pause after it lets them come to rest.
  for (int i = 0; i < 10; ++i) time_of_request(loop, proxy, "/compute/v1/app" + std::to_string(i), 1);
  usleep(2'000'000);
  std::cout << "ten idle apps take " << memory_below(program.process().id()) << " MB (under 300 is asked)"
            << std::endl;
  program.end();
}

}  // namespace
}  // namespace kivo

int main() try {
  kivo::Temporary folder;
  std::filesystem::create_directories(folder / "app");
  // The app does no work of its own, so the times show what lies around it.
  kivo::files::atomic_write(folder / "app/main.ts", "export default {fetch: () => new Response('hello')}");
  kivo::compare(folder);
  kivo::wake(folder);
  kivo::memory(folder);
} catch (const std::exception& error) {
  std::cerr << error.what() << "\n";
  return 1;
}
