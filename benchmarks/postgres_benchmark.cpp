// The database, which runs as a guest, against the same PostgreSQL built for this machine, side by side.
//
//   build/postgres_benchmark [seconds]
//
// Needs a machine with nothing else to do, and says where it has. On a busy one Linux gives each session of
// processes its share, and the native server makes one for each client: it then seems up to twice as quick as
// it is.

#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <iostream>
#include <string>
#include <vector>

#include "benchmarks/median.h"
#include "common/error.h"
#include "common/files.h"
#include "common/http/server.h"
#include "common/temporary.h"
#include "tests/program.h"

namespace kivo {
namespace {

using Clock = std::chrono::steady_clock;

// NATIVE is a string literal that the build defines, joined here with the one after it.
const std::filesystem::path programs = NATIVE "/bin";

// PostgreSQL refuses to run as root, so it sees itself as somebody else.
Command as_somebody(const std::string& program, std::vector<std::string> arguments) {
  // unshare's own options have to come before the program, and the program before its arguments,
  // so all of this goes to the front.
  arguments.insert(arguments.begin(), {"--user", "--map-user=1000", "--map-group=1000", programs / program});
  return {.program = "/usr/bin/unshare", .arguments = std::move(arguments), .environment = {{"LC_ALL", "C"}}};
}

// Its process, with everything that it starts.
struct Server {
  const char* name;
  std::uint16_t port;
  // For the native server this is the id of what unshare became: without --fork it replaces itself
  // by the program and keeps its id.
  pid_t process;
};

// Both servers are driven by the native build's pgbench, so the client's own cost is the same on
// either side.
std::string pgbench(const Server& server, std::vector<std::string> arguments) {
  Pipe output = make_pipe();
  arguments.insert(arguments.end(),
                   {"-h", "127.0.0.1", "-U", "postgres", "-p", std::to_string(server.port), "postgres"});
  Child load = start({.program = programs / "pgbench",
                      .arguments = arguments,
                      .environment = {{"PGPASSWORD", password}},
                      .descriptors = {{1, output.write.get()}, {2, output.write.get()}}});
  // Closes our write end, without which the read would wait for ever.
  output.write.reset();
  // Has to be read before the wait: a pgbench that fills the pipe wouldn't end.
  std::string report = files::read(output.read, 1 << 20);
  if (!load.wait().success()) throw Error("pgbench failed: " + report);
  return report;
}

// Transactions a second.
std::function<double(const Server&)> clients(std::vector<std::string> kind, int seconds) {
  // Eight connections on four threads; -n leaves out the vacuum that pgbench would otherwise do
  // before each run.
  kind.insert(kind.end(), {"-n", "-c", "8", "-j", "4", "-T", std::to_string(seconds)});
  // The closure is called after this function has returned, so it holds a copy of the arguments.
  return [kind](const Server& server) {
    const std::string report = pgbench(server, kind);
    return std::stod(report.substr(report.find("tps = ") + 6));
  };
}

// Measures the wall time of one statement, connection included as far as sql makes one. Less is
// better here, unlike with clients().
std::function<double(const Server&)> seconds_for(const std::string& statement) {
  return [statement](const Server& server) {
    const auto begin = Clock::now();
    // Each statement has to count all of the million rows, which shows that the work was really
    // done; any other answer is thrown as the error.
    if (const std::string answer = sql(server.port, statement); answer != "1000000") throw Error(answer);
    return std::chrono::duration<double>(Clock::now() - begin).count();
  };
}

// The median of the guest's value divided by the native one's.
void compare(const std::string& what, const std::string& asked, const Server& guest, const Server& native,
             const std::function<double(const Server&)>& measure) {
  // Both servers are measured in turn within each of five rounds, so a change in the machine's
  // speed hits both sides of a ratio. For rates a higher ratio is better, for times a lower one:
  // 8500/s against 10000/s is 0.85, and 3.4 s against 2 s is 1.7.
  std::vector<double> ratios;
  for (int round = 0; round < 5; ++round) {
    const double ours = measure(guest);
    ratios.push_back(ours / measure(native));
  }
  std::cout << what << ": " << median(ratios) << " of the native server's (" << asked << ")" << std::endl;
}

// In kilobytes: what the system would have back if the process ended.
long private_memory(pid_t process) {
  // The kernel adds up all mappings of the process in this file, so there is one line of each kind
  // to read.
  std::ifstream file("/proc/" + std::to_string(process) + "/smaps_rollup");
  long sum = 0, size;
  // Goes word by word and takes the number after names such as "Private_Clean:" and
  // "Private_Dirty:"; the other words, "kB" among them, fall through. A file that can't be opened
  // gives 0.
  for (std::string word; file >> word;)
    if (word.starts_with("Private_") && file >> size) sum += size;
  return sum;
}

// Measures how much the database's private memory grows by 50 connections that have each done one
// query. It needs the tables of "pgbench -i".
void idle_connections(const Server& guest) {
  constexpr int count = 50;
  const long before = private_memory(guest.process);
  // The connections are closed as this goes out of scope, so all of them are still open when the
  // memory is read again.
  std::vector<std::unique_ptr<PGconn, decltype(&PQfinish)>> idle;
  // `values` points into this string, so it needs a name that lives as long as the loop.
  const std::string port = std::to_string(guest.port);
  const char* const names[] = {"host", "port", "user", "password", "dbname", nullptr};
  const char* const values[] = {"127.0.0.1", port.c_str(), "postgres", password.c_str(), "postgres", nullptr};
  for (int i = 0; i < count; ++i) {
    idle.emplace_back(PQconnectdbParams(names, values, 0), PQfinish);
    // This covers a null connection too, for which PQstatus gives CONNECTION_BAD.
    if (PQstatus(idle.back().get()) != CONNECTION_OK) throw Error(PQerrorMessage(idle.back().get()));
    // A session fills its caches at its first query, so one that has never asked anything would
    // seem too cheap.
    PQclear(PQexec(idle.back().get(), "select count(*) from pgbench_branches"));
  }
  // From kilobytes to megabytes for each: a growth of 102400 kB is 102400 / 1024 / 50 = 2 MB.
  std::cout << "an idle connection takes " << double(private_memory(guest.process) - before) / 1024 / count
            << " MB (at most 3 are asked)" << std::endl;
}

// The child that serves the database.
pid_t database_of(const Child& run) {
  // Finds it by its session and its command line, so the run has to lead a session of its own and
  // the database has to be up already.
  for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
    const pid_t id = std::atoi(entry.path().filename().c_str());
    // Names in /proc that aren't numbers give 0. For a process that has ended meanwhile getsid
    // gives -1, which isn't the run's id either.
    if (id == 0 || getsid(id) != run.id()) continue;
    std::ifstream file(entry.path() / "cmdline");
    // The arguments in cmdline are separated by null bytes, so the file is read whole into a
    // std::string, whose search goes on past them.
    if (std::string(std::istreambuf_iterator<char>(file), {}).find("postgres-guest") != std::string::npos)
      return id;
  }
  throw Error("no database runs");
}

// Nothing of ours runs yet.
void say_whether_busy() {
  // The file looks like "0.52 0.58 0.59 3/345 6789". The three averages are skipped, and what
  // comes before the slash is the number that can run now.
  std::string loads, running;
  std::ifstream file("/proc/loadavg");
  for (int i = 0; i < 3; ++i) file >> loads;
  std::getline(file, running, '/');
  // One of them is this program. With "3/345" there are 2 others, which is reported; a single
  // other is let pass.
  if (const int others = std::stoi(running) - 1; others > 1)
    std::cout << "This machine is busy: beside this program " << others
              << " others want a processor, and the native server seems quicker than it is" << std::endl;
}

// Starts both servers, fills them alike and compares them. Everything either one stores is below
// `folder`.
void run(int seconds) {
  // Has to come before the first child, which would be counted as well.
  say_whether_busy();
  const Temporary folder;
  // With port 0 the system chooses free ports, so they have to be read from what the program
  // prints.
  Program program({"--data-dir", folder / "db", "--cache-dir", folder / "cache", "--storage-dir",
                   folder / "storage", "--listen", "127.0.0.1:0", "--db-listen", "127.0.0.1:0",
                   "--db-password", password, "--db-idle-stop", "off"});
  const std::uint16_t port = port_in(program.wait_for("postgres serves the services and that port on "));
  program.wait_for("listening on http://");
  // The search in /proc can only succeed now that the database has said it serves.
  const Server guest{"guest", port, database_of(program.process())};

  // initdb takes the password from a file. It is the same as the guest's, so pgbench and sql log
  // in to both in the same way.
  files::atomic_write(folder / "password", password);
  if (!start(as_somebody("initdb", {"-D", folder / "native", "-U", "postgres", "--auth=scram-sha-256",
                                    "--pwfile=" + (folder / "password").string(), "--encoding=UTF8",
                                    "--locale=C", "--locale-provider=builtin", "--builtin-locale=C.UTF-8"}))
           .wait()
           .success())
    throw Error("initdb failed");
  // The listener lives only until the end of this statement and leaves a port that was free a
  // moment ago, since postgres has to be told a number.
  const std::uint16_t free = http::Listener({"127.0.0.1", 0}).address().port;
  // The empty directory setting turns Unix sockets off, so nothing is made outside the folder.
  // With wal_level=logical the server writes more to its log for each change, which counts in the
  // comparison of writes.
  Command command = as_somebody("postgres", {"-D", folder / "native", "-p", std::to_string(free), "-c",
                                             "unix_socket_directories=", "-c", "wal_level=logical"});
  command.dies_with_us = true;
  const Child server = start(command);
  const Server native{"native", free, server.id()};
  while (sql(free, "select 1") != "1") usleep(10'000);

  for (const Server& each : {guest, native}) {
    // Scale 10 makes a million accounts, on both sides alike.
    pgbench(each, {"-i", "-q", "-s", "10"});
    sql(each.port, "create table numbers as select (random() * 1e9)::int n from generate_series(1, 1000000)");
    // Done now, so that neither fresh statistics nor the first cleaning after the load falls into
    // the measurements.
    sql(each.port, "vacuum analyze numbers");
  }
  // Comes after the loop, because its query reads pgbench_branches.
  idle_connections(guest);
  compare("reads of 8 clients", "at least 0.85 is asked", guest, native, clients({"-S"}, seconds));
  // With -N the updates of tellers and branches are left out. There are only ten branches, so
  // eight clients would mostly wait for each other's row locks.
  compare("writes of 8 clients", "at least 0.8", guest, native, clients({"-N"}, seconds));
  // With -C each transaction connects anew, so this mostly measures how quickly a session starts.
  compare("reads with a new connection each", "at least 0.45", guest, native, clients({"-S", "-C"}, seconds));
  // "offset 0" keeps the planner from merging the subquery into the count, so the sort has to be
  // done.
  compare("time to sort a million numbers", "at most 1.7", guest, native,
          seconds_for("select count(*) from (select n from numbers order by n offset 0) sorted"));
  // The counts of the groups add up to the million that seconds_for expects; the cast makes a
  // plain integer of the sum.
  compare("time to aggregate them", "at most 1.7", guest, native,
          seconds_for("select sum(c)::int from (select count(*) c from numbers group by n % 1000) counted"));
  // SIGINT is PostgreSQL's fast shutdown: it ends the sessions instead of waiting for them.
  server.signal(SIGINT);
  program.end();
}

}  // namespace
}  // namespace kivo

// The handler belongs to the whole function, so an argument that isn't a number also ends with a
// message and status 1.
int main(int count, char** arguments) try {
  kivo::run(count > 1 ? std::stoi(arguments[1]) : 3);
} catch (const std::exception& error) {
  std::cerr << error.what() << "\n";
  return 1;
}
