// The embedded database of a finished kivo-wasm: how soon it is there, and what its port costs, against
// HAProxy before the same server. Needs Debian's haproxy and postgresql-contrib (for pgbench).
//
//   build/database_benchmark [seconds]
#include <libpq-fe.h>
#include <sys/socket.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <iostream>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "common/error.h"
#include "common/files.h"
#include "common/http/server.h"
#include "common/process.h"
#include "common/temporary.h"

namespace kivo {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Measures a kivo-wasm with its own database in two steps: start_and_wake times how soon it is
// ready and how soon it answers from sleep, then compare runs pgbench through its port and through
// HAProxy in turn. Program owns the process and learns the ports from its standard error. Lines
// that are read past are gone, so they must be asked for in the order in which they are printed.
// The steps share one folder, so the data directory made first serves all later runs.
const std::string password = "benchmark";

// Sorts its own copy, so the caller's order stays. Of five values it takes the third, of an even
// number the upper middle one. There must be at least one.
double median(std::vector<double> values) {
  std::sort(values.begin(), values.end());
  return values[values.size() / 2];
}

double milliseconds_since(Clock::time_point begin) {
  return std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
}

class Program {
 public:
  Program(const Temporary& folder, const std::string& idle_limit) {
    // The write end closes with this variable when the constructor returns. After that only the
    // child's side is left, so its end shows up as the end of the output.
    Pipe output = make_pipe();
    process_ =
        start({.program = KIVO_WASM,
               .arguments = {"--data-dir", folder / "db", "--cache-dir", folder / "cache", "--storage-dir",
                             folder / "storage", "--listen", "127.0.0.1:0", "--db-listen", "127.0.0.1:0",
                             "--db-password", password, "--db-idle-stop", idle_limit},
               .environment = {{"KIVO_JWT_SECRET", std::string(40, 's')}},
               .descriptors = {{2, output.write.get()}}});
    output_.reset(fdopen(output.read.release(), "r"));
  }
  // Reads the rest of the output before waiting. Otherwise a process that says much while it stops
  // could fill the pipe and block, and the wait would never return.
  ~Program() {
    process_.signal(SIGTERM);
    while (getc(output_.get()) != EOF) {
    }
    process_.wait();
  }

  // The port at the end of the next line that holds `text`.
  std::string port_after(const std::string& text) {
    for (char line[4096]; fgets(line, sizeof line, output_.get());)
      if (std::string said = line; said.find(text) != said.npos)
        return said.substr(said.rfind(':') + 1, said.size() - said.rfind(':') - 2);
    throw Error("kivo-wasm ended without saying: " + text);
  }

 private:
  Child process_;
  std::unique_ptr<FILE, decltype(&fclose)> output_{nullptr, fclose};
};

void ask(const std::string& port) {
  const std::string address =
      "host=127.0.0.1 user=postgres dbname=postgres password=" + password + " port=" + port;
  // A failed connection needs no check of its own: PQexec then gives null, whose status counts as
  // a fatal error, and the message comes from the connection. The answer is declared later and so
  // is freed before the client.
  std::unique_ptr<PGconn, decltype(&PQfinish)> client(PQconnectdb(address.c_str()), PQfinish);
  std::unique_ptr<PGresult, decltype(&PQclear)> answer(PQexec(client.get(), "select 1"), PQclear);
  if (PQresultStatus(answer.get()) != PGRES_TUPLES_OK) throw Error(PQerrorMessage(client.get()));
}

std::string pgbench(const std::string& port, std::vector<std::string> arguments) {
  Pipe output = make_pipe();
  arguments.insert(arguments.end(), {"-h", "127.0.0.1", "-U", "postgres", "-p", port, "postgres"});
  Child load = start({.program = "/usr/bin/pgbench",
                      .arguments = arguments,
                      .environment = {{"PATH", "/usr/bin:/bin"}, {"PGPASSWORD", password}},
                      .descriptors = {{1, output.write.get()}, {2, output.write.get()}}});
  // This process must give up its copy of the write end, or the read below would wait for an end
  // that never comes. The report is read before the wait, so that pgbench can't block on a full
  // pipe.
  output.write.reset();
  std::string report = files::read(output.read, 1 << 20);
  if (!load.wait().success()) throw Error("pgbench failed: " + report);
  return report;
}

double transactions_a_second(const std::string& port, int seconds) {
  const std::string report = pgbench(port, {"-c", "8", "-T", std::to_string(seconds)});
  // The number starts six characters after the beginning of "tps = ", and stod stops where it
  // ends.
  return std::stod(report.substr(report.find("tps = ") + 6));
}

void start_and_wake(const Temporary& folder) {
  { Program(folder, "off").port_after("listening on http://"); }  // makes the directory
  // The run above has ended by now and left its directory behind, so the rounds time a start on
  // existing data.
  std::vector<double> starts, wakes;
  for (int round = 0; round < 5; ++round) {
    // The clock starts before the process does and stops when both ports have been announced.
    auto begin = Clock::now();
    Program program(folder, "1s");
    const std::string port = program.port_after("postgres listening on ");
    program.port_after("listening on http://");
    starts.push_back(milliseconds_since(begin));
    // The query must find the database asleep, so the clock starts anew after this message. The
    // time then covers connecting, signing in and the select.
    program.port_after("the database is asleep");
    begin = Clock::now();
    ask(port);
    wakes.push_back(milliseconds_since(begin));
  }
  std::cout << "ready on an existing directory after " << long(median(starts))
            << " ms (at most 1000 are asked)\n"
            << "a query to the sleeping database is answered after " << long(median(wakes))
            << " ms (at most 500 are asked)" << std::endl;
}

void compare(const Temporary& folder, int seconds) {
  Program program(folder, "off");
  const std::string ours = program.port_after("postgres listening on ");
  // HAProxy is pointed at the port of the database server itself, so both ways end at the same
  // server and differ only in what stands before it.
  const std::string server = program.port_after("postgres serves the services and that port on ");
  const std::string theirs =
      std::to_string(http::Listener({"127.0.0.1", 0}).address().port);  // free from here on
  // In tcp mode HAProxy passes bytes on without looking into them. The timeouts of an hour keep it
  // from cutting a connection during a run.
  files::atomic_write(folder / "haproxy.cfg",
                      "defaults\n mode tcp\n timeout connect 5s\n timeout client 1h\n"
                      " timeout server 1h\nlisten database\n bind 127.0.0.1:" +
                          theirs + "\n server one 127.0.0.1:" + server + "\n");
  // With -db HAProxy stays in the foreground, so the child is HAProxy itself and ends with the
  // benchmark.
  Child haproxy = start({.program = "/usr/sbin/haproxy",
                         .arguments = {"-db", "-f", folder / "haproxy.cfg"},
                         .descriptors = {{2, 2}},
                         .dies_with_us = true});
  // Makes pgbench's tables once. Both ways use them, since there is one server behind both.
  pgbench(ours, {"-i", "-q"});
  std::vector<double> ratios;
  for (int round = 0; round < 5; ++round) {
    // The two loads run one after the other, ours first, so neither takes the processor from the
    // other. 9000 a second against 10000 is a ratio of 0.9.
    const double we = transactions_a_second(ours, seconds), they = transactions_a_second(theirs, seconds);
    std::cout << "pgbench with 8 clients: kivo " << long(we) << "/s, haproxy " << long(they) << "/s, ratio "
              << we / they << std::endl;
    ratios.push_back(we / they);
  }
  std::cout << "median ratio " << median(ratios) << " (at least 0.8 is asked)" << std::endl;
}

}  // namespace
}  // namespace kivo

int main(int count, char** arguments) try {
  kivo::Temporary folder;
  kivo::start_and_wake(folder);
  // With the default of 5 seconds, five rounds of two loads take about 50 seconds.
  kivo::compare(folder, count > 1 ? std::stoi(arguments[1]) : 5);
} catch (const std::exception& error) {
  std::cerr << error.what() << "\n";
  return 1;
}
