// The finished kivo-wasm: how soon it is there, what it takes, and what the database's port costs, against
// HAProxy before the same server. Needs Debian's haproxy and postgresql-contrib (for pgbench).
//
//   build/kivo_wasm_benchmark [seconds]

#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <string>
#include <vector>

#include "benchmarks/median.h"
#include "benchmarks/pgbench.h"
#include "benchmarks/processes.h"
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

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Runs the finished program as a user would and learns its ports from the lines it prints. main()
// takes the three measurements in turn, all in one folder: start_and_wake() comes first and makes
// the database, so that later starts find it there. Each measurement starts the program itself and
// compares times, memory or pgbench's throughput with what is asked.
double milliseconds_since(Clock::time_point begin) {
  return std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
}

// Port 0 lets the system choose, so callers have to read the real ports from the output. The idle
// limit is "off" where the database must not fall asleep during a measurement.
Program run(const Temporary& folder, const std::string& idle_limit) {
  return Program({"--data-dir", folder / "db", "--cache-dir", folder / "cache", "--storage-dir",
                  folder / "storage", "--listen", "127.0.0.1:0", "--db-listen", "127.0.0.1:0",
                  "--db-password", password, "--db-idle-stop", idle_limit});
}

void start_and_wake(const Temporary& folder) {
  Program first = run(folder, "off");  // makes the directory
  first.wait_for("listening on http://");
  first.end();
  std::vector<double> starts, wakes;
  for (int round = 0; round < 5; ++round) {
    auto begin = Clock::now();
    // A limit of one second lets the database fall asleep soon after the first query.
    Program program = run(folder, "1s");
    const std::uint16_t port = port_in(program.wait_for("postgres listening on "));
    // `begin` is captured by reference, so the same lambda measures from the start of the program
    // first and from the new value below later. A wrong answer throws and is not timed.
    auto ask = [&] {
      if (const std::string answer = sql(port, "select 1"); answer != "1") throw Error(answer);
      return milliseconds_since(begin);
    };
    starts.push_back(ask());
    // The clock may start again only when the database really sleeps; a query before that would
    // find it awake.
    program.wait_for("the database is asleep");
    begin = Clock::now();
    wakes.push_back(ask());
    program.end();
  }
  std::cout << "a query is answered " << long(median(starts)) << " ms after the start, and after "
            << long(median(wakes)) << " ms by a sleeping database (at most 350 each are asked)" << std::endl;
}

// In megabytes: of the program and its children, but not of the database that it runs.
long resident(const Child& run) {
  long pages = 0;
  for (const std::filesystem::path& process : processes_of(run)) {
    // Both begin at 0, so a process that has ended since it was listed adds nothing. The second
    // number of statm is the resident part, in pages.
    long size = 0, part = 0;
    std::ifstream(process / "statm") >> size >> part;
    pages += part;
  }
  // Pages become bytes and then whole megabytes, rounded down: 30,000 pages of 4,096 bytes are 122
  // MB.
  return pages * sysconf(_SC_PAGESIZE) / 1'000'000;
}

void memory(const Temporary& folder) {
  Program program = run(folder, "off");
  const http::Address address{.port = port_in(program.wait_for("listening on http://"))};
  std::cout << "takes " << resident(program.process()) << " MB after its start, ";
  Loops loop(1);
  for (const char* path : {"/rest/v1/", "/auth/v1/health", "/storage/v1/status", "/realtime/v1/api/health"}) {
    // The lambda captures nothing and takes its arguments by value, so the coroutine refers to
    // nothing that could be gone when it resumes.
    auto wake = [](http::Address service, std::string path) -> Task<> {
      // Only the waking matters, so the status isn't looked at; awaiting the answer makes sure
      // that the service has responded before the memory is read.
      co_await http::Client().send(service, {.target = path});
    };
    loop.run(wake(address, path));
  }
  std::cout << resident(program.process()) << " MB with all services awake (at most 150 are asked)"
            << std::endl;
}

void compare(const Temporary& folder, int seconds) {
  Program program = run(folder, "off");
  const std::uint16_t ours = port_in(program.wait_for("postgres listening on "));
  // The port of the database server itself. HAProxy is put before this one, so that both ways end
  // at the same server and differ only in what stands between.
  const std::uint16_t server = port_in(program.wait_for("postgres serves the services and that port on "));
  const std::uint16_t theirs = http::Listener({"127.0.0.1", 0}).address().port;  // free from here on
  files::atomic_write(folder / "haproxy.cfg",
                      "defaults\n mode tcp\n timeout connect 5s\n timeout client 1h\n"
                      " timeout server 1h\nlisten database\n bind 127.0.0.1:" +
                          std::to_string(theirs) + "\n server one 127.0.0.1:" + std::to_string(server) +
                          "\n");
  // -db keeps HAProxy in the foreground, so the child is HAProxy itself and ends with this
  // program.
  Child haproxy = start({.program = "/usr/sbin/haproxy",
                         .arguments = {"-db", "-f", folder / "haproxy.cfg"},
                         .descriptors = {{2, 2}},
                         .dies_with_us = true});
  // Creates pgbench's tables once. They lie in the one server, so the load through HAProxy finds
  // them too.
  pgbench(ours, {"-i", "-q"});
  std::vector<double> ratios;
  for (int round = 0; round < 5; ++round) {
    const std::vector<std::string> load = {"-c", "8", "-T", std::to_string(seconds)};
    // One after the other, since both would otherwise share the same database and slow each other
    // down. 9,000 against 10,000 transactions make a ratio of 0.9.
    const double we = transactions_a_second(ours, load), they = transactions_a_second(theirs, load);
    std::cout << "pgbench with 8 clients: kivo " << long(we) << "/s, haproxy " << long(they) << "/s, ratio "
              << we / they << std::endl;
    ratios.push_back(we / they);
  }
  program.end();
  std::cout << "median ratio " << median(ratios) << " (at least 0.8 is asked)" << std::endl;
}

}  // namespace
}  // namespace kivo

int main(int count, char** arguments) try {
  kivo::Temporary folder;
  kivo::start_and_wake(folder);
  kivo::memory(folder);
  // Five seconds for each of the ten loads unless another number is given.
  kivo::compare(folder, count > 1 ? std::stoi(arguments[1]) : 5);
} catch (const std::exception& error) {
  std::cerr << error.what() << "\n";
  return 1;
}
