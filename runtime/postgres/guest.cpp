#include "runtime/postgres/guest.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <poll.h>
#include <signal.h>
#include <sys/inotify.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "common/error.h"
#include "common/fd.h"
#include "common/files.h"
#include "runtime/postgres/data_dir.h"
#include "runtime/postgres/programs.h"
#include "runtime/postgres/provision.h"
#include "runtime/services/child.h"

namespace kivo::postgres {
namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

// An orderly stop waits for the last session, but ends before our parent kills us, or the next run gives up
// waiting for the directory.
constexpr auto stop_limit = std::chrono::seconds(25);

template <class T>
T check(T result, const char* what) {
  if (result < 0) throw Error::system(what);
  return result;
}

enum class Event { stop, ended, changed, late };

// Tells what happens to one of PostgreSQL's programs, and when we are told to stop.
class Watch {
 public:
  explicit Watch(const Fd& control) : control_(control.get()) {}

  // What comes first: we are told to stop, which happens once; the program ends; `changes` has something to
  // read; it is too late.
  Event next(const Child& program, const Fd& changes = {}, std::optional<Clock::time_point> deadline = {}) {
    for (char bytes[4096];;) {
      pollfd sources[] = {
          {control_, POLLIN, 0}, {program.exit_descriptor().get(), POLLIN, 0}, {changes.get(), POLLIN, 0}};
      int limit = -1;
      if (deadline)
        limit =
            std::max<int>(0, std::chrono::ceil<std::chrono::milliseconds>(*deadline - Clock::now()).count());
      const int happened = poll(sources, std::size(sources), limit);
      if (happened < 0 && errno == EINTR) continue;
      if (check(happened, "poll") == 0) return Event::late;
      // A byte asks for memory that isn't used. The server gives that back by itself.
      if (sources[0].revents && read(control_, bytes, 64) < 1) {
        control_ = -1;  // poll passes over it
        return Event::stop;
      }
      if (sources[1].revents) return Event::ended;
      if (sources[2].revents) {
        check(read(changes.get(), bytes, sizeof bytes), "inotify");
        return Event::changed;
      }
    }
  }

 private:
  int control_;
};

// Given with the command, settings hold over those that a client makes with ALTER SYSTEM. Connections are
// encrypted at the program's own port.
std::vector<std::string> settings(std::initializer_list<std::string> more) {
  std::vector<std::string> all = {"-D" + here,
                                  "-cwal_level=logical",
                                  "-crecovery_init_sync_method=syncfs",
                                  "-clog_checkpoints=off",
                                  "-clog_line_prefix=postgres: ",
                                  "-cssl=off"};
  all.insert(all.end(), more);
  return all;
}

struct Database {
  fs::path directory;
  Fd listener, lock;
};

// False if we were told to stop meanwhile. The program dies with its object then, which it may at any moment.
bool provision(const Database& database, const std::string& password, Watch& watch) {
  const Fd statements(check(memfd_create("statements", MFD_CLOEXEC), "memfd_create"));
  files::write(statements, provision_roles_sql(password));
  check(lseek(statements.get(), 0, SEEK_SET), "lseek");
  std::vector<std::string> arguments = settings(
      {"-cexit_on_error=on", "-clog_statement=none", "-clog_min_duration_statement=-1",
       "-clog_min_error_statement=panic", "-cdefault_transaction_read_only=off", "-cstatement_timeout=0",
       "-ctransaction_timeout=0", "-csynchronous_commit=local", "postgres"});
  arguments.insert(arguments.begin(), {"--single", "-j"});
  const Child run = start({.program = "postgres",
                           .arguments = arguments,
                           .directory = database.directory,
                           .lock = database.lock.get(),
                           .input = statements.get()});
  if (watch.next(run) == Event::stop) return false;
  if (const ExitStatus status = run.wait(); !status.success())
    throw Error("setting up roles and schemas failed (" + status.text() + ")");
  return true;
}

int port_of(const Fd& listener) {
  sockaddr_in address = {};
  socklen_t size = sizeof address;
  check(getsockname(listener.get(), reinterpret_cast<sockaddr*>(&address), &size), "the database's listener");
  return ntohs(address.sin_port);
}

// The server keeps its state in the eighth line of a file: "starting", "ready", "stopping".
bool server_is(const std::string& state, const fs::path& directory) {
  const std::string file = files::read_if_present(directory / "postmaster.pid", 10'000).value_or("");
  size_t line = 0;
  for (int i = 0; i < 7 && line != file.npos; ++i) line = file.find('\n', line + 1);
  return line != file.npos && file.compare(line + 1, state.size(), state) == 0;
}

struct Outcome {
  ExitStatus status;
  bool was_ready = false, stopped = false;
};

Outcome run_server(const Database& database, Watch& watch, const std::function<void()>& when_ready) {
  Fd changes(check(inotify_init1(IN_CLOEXEC), "inotify"));
  check(inotify_add_watch(changes.get(), database.directory.c_str(), IN_MODIFY), "inotify");
  const Child server =
      start({.program = "postgres",
             .arguments = settings(
                 {"-clisten_addresses=127.0.0.1", "-cport=" + std::to_string(port_of(database.listener)),
                  "-cunix_socket_directories=", "-clogging_collector=off", "-crestart_after_crash=off"}),
             .directory = database.directory,
             .lock = database.lock.get(),
             .listener = database.listener.get()});
  Outcome outcome;
  std::optional<Clock::time_point> deadline;
  for (Event event; (event = watch.next(server, changes, deadline)) != Event::ended;) {
    if (event == Event::changed && !outcome.was_ready) {
      outcome.was_ready = server_is("ready", database.directory);
      if (outcome.was_ready) when_ready();
    } else if (event == Event::changed) {
      // Told by others to stop, it would refuse new clients until the last old one goes, which may be never.
      if (!outcome.stopped && server_is("stopping", database.directory)) server.signal(SIGINT);
    } else if (event == Event::stop) {
      outcome.stopped = true;
      server.signal(SIGINT);  // ends the sessions, then writes everything to the disk
      deadline = Clock::now() + stop_limit;
    } else if (event == Event::late) {
      server.kill();  // nothing is lost, but the next start has to recover
      deadline.reset();
    }
  }
  outcome.status = server.wait();
  return outcome;
}

void serve(const Database& database, Watch& watch, const std::function<void()>& when_ready) {
  // A session that crashes takes the whole server along, which ends with 1. The next one recovers what was
  // written, while clients wait.
  Outcome outcome;
  do outcome = run_server(database, watch, when_ready);
  while (outcome.status.code == 1 && outcome.was_ready && !outcome.stopped);

  const auto& [status, was_ready, stopped] = outcome;
  if (status.success() || (stopped && !was_ready)) return;
  throw Error("the postmaster ended with " +
              (status.signal ? "signal(" + std::to_string(status.signal) + ")"
                             : "exit(" + std::to_string(status.code) + ")") +
              (was_ready ? "" : " before it was ready"));
}

const std::string& setting(const services::Environment& configuration, const std::string& name) {
  for (const auto& [key, value] : configuration)
    if (key == name) return value;
  throw Error(name + " is missing from the configuration");
}

void run(const Fd& control, Fd listener, Fd lock, const std::function<void()>& when_ready) {
  const services::Environment configuration = services::read_configuration(control);
  if (std::any_of(configuration.begin(), configuration.end(),
                  [](auto& pair) { return pair.first == "TEST_FAIL"; }))
    throw Error("test hook: KIVO_TEST_TIER made this start fail");
  const Database database{setting(configuration, "DATA_DIR"), std::move(listener), std::move(lock)};
  // The secret stays out of the database: whoever may read everything there, could sign keys with it.
  setting(configuration, "JWT_SECRET");
  const std::string& password = setting(configuration, "DB_PASSWORD");
  if (!bundled()) throw Error("Postgres is not bundled in this build");
  give_away(database.directory);

  // Left by a killed server, it would stop the next one if its number is in use again. No server runs now:
  // each of its processes would hold the lock that we were given.
  fs::remove(database.directory / "postmaster.pid");

  Watch watch(control);
  if (setting(configuration, "PROVISION") == "1" && !provision(database, password, watch)) return;
  serve(database, watch, when_ready);
}

}  // namespace

int run_postgres_guest() {
  Fd given[3];
  for (int i = 0; i < 3; ++i)
    if (fcntl(3 + i, F_GETFD) < 0) throw Error("postgres-guest is started by kivo-wasm itself");
  for (int i = 0; i < 3; ++i) given[i] = Fd(3 + i);

  auto& [listener, lock, status] = given;
  auto report = [&](std::string line) {  // the first time only
    if (!status) return;
    std::replace_if(
        line.begin(), line.end(), [](char c) { return c == '\n' || c == '\r'; }, ' ');
    line += '\n';
    [[maybe_unused]] ssize_t written = write(status.get(), line.data(), line.size());
    status.reset();
  };
  const Fd control(STDIN_FILENO);
  try {
    run(control, std::move(listener), std::move(lock), [&] { report("ready"); });
    return 0;
  } catch (const std::exception& error) {
    report(std::string("error ") + error.what());
    throw;
  }
}

}  // namespace kivo::postgres
