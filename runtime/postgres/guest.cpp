#include "runtime/postgres/guest.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "common/error.h"
#include "common/files.h"
#include "runtime/host/shortcut.h"
#include "runtime/postgres/package.h"
#include "runtime/postgres/provision.h"
#include "runtime/postgres/settings_block.h"
#include "runtime/services/child.h"
#include "runtime/services/say.h"

namespace kivo::postgres {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using cluster::Cluster;

// An orderly stop waits for the last session, but ends before our parent kills us, or the next run gives up
// waiting for the directory.
constexpr auto stop_limit = 25s;

// Passes our parent's wish that we stop on to the process that runs, and to those that come later.
class Stop {
 public:
  explicit Stop(Cluster& cluster) : cluster_(cluster) {}

  bool asked() {
    std::lock_guard guard(lock_);
    return asked_;
  }
  void ask() {
    std::lock_guard guard(lock_);
    asked_ = true;
    send();
  }
  void reaches(int process, int signal) {
    std::lock_guard guard(lock_);
    process_ = process;
    signal_ = signal;
    if (asked_) send();
  }

 private:
  void send() try {
    cluster_.signal(process_, signal_);
  } catch (host::Errno) {  // there is none, or it has ended
  }

  Cluster& cluster_;
  std::mutex lock_;
  bool asked_ = false;
  int process_ = 0, signal_ = 0;
};

// Until the end of this process.
void listen_to_parent(int control, Cluster& cluster, Stop& stop) {
  char bytes[64];
  for (ssize_t size = 1; size > 0 || (size < 0 && errno == EINTR); size = read(control, bytes, sizeof bytes))
    if (size > 0 && bytes[0] == char(services::Request::PageOut)) cluster.page_out();
  stop.ask();
  std::this_thread::sleep_for(stop_limit);
  services::say("postgres did not stop in time; it recovers at its next start");
  _exit(1);
}

// Given with the command, settings hold over those that a client makes with ALTER SYSTEM. Connections are
// encrypted at the program's own port.
std::vector<std::string> with_settings(std::vector<std::string> arguments,
                                       std::initializer_list<std::string> more) {
  for (auto& settings : {std::initializer_list<std::string>{"wal_level=logical", "log_line_prefix=postgres: ",
                                                            "ssl=off", "dynamic_shared_memory_type=sysv"},
                         more})
    for (const std::string& setting : settings) arguments.insert(arguments.end(), {"-c", setting});
  return arguments;
}

// All sessions share the descriptors of this process.
int files_for_each() {
  rlimit limit = {};
  getrlimit(RLIMIT_NOFILE, &limit);
  return int(std::clamp<rlim_t>(limit.rlim_cur / cluster::seats, 64, 1000));
}

std::string text(int status) {
  return status & 0x7f ? "signal(" + std::to_string(status & 0x7f) + ")"
                       : "exit(" + std::to_string(status >> 8) + ")";
}

Fd open_for_reading(const char* path) {
  Fd file(open(path, O_RDONLY | O_CLOEXEC));
  if (!file) throw Error::system(path);
  return file;
}

struct Database {
  const fs::path directory;
  const Package& package;
  Cluster& cluster;
  Stop& stop;
};

// Runs the statements before there are clients.
void provision(const Database& database, const std::string& password) {
  Fd statements(memfd_create("statements", MFD_CLOEXEC));
  if (!statements) throw Error::system("memfd_create");
  files::write(statements, provision_roles_sql(password));
  lseek(statements.get(), 0, SEEK_SET);
  std::vector<std::string> arguments =
      with_settings({"--single", "-j", "-D", "/data"},
                    {"exit_on_error=on", "log_statement=none", "log_min_duration_statement=-1",
                     "log_min_error_statement=panic", "default_transaction_read_only=off",
                     "statement_timeout=0", "transaction_timeout=0", "synchronous_commit=local"});
  arguments.push_back("postgres");
  const int run = database.cluster.start(
      database.package.launch(database.directory, std::move(arguments), std::move(statements)));
  database.stop.reaches(run, SIGKILL);  // nothing is lost by that
  const int status = *database.cluster.wait(run);
  if (status && !database.stop.asked())
    throw Error("setting up roles and schemas failed (" + text(status) + ")");
}

// The server keeps its state in the eighth line of a file: "starting", "ready", "stopping".
bool is_ready(const fs::path& directory) {
  const std::string file = files::read_if_present(directory / "postmaster.pid", 10'000).value_or("");
  size_t line = 0;
  for (int i = 0; i < 7 && line != file.npos; ++i) line = file.find('\n', line + 1);
  return line != file.npos && file.compare(line + 1, 5, "ready") == 0;
}

void serve(const Database& database, const std::vector<const Fd*>& listeners,
           const std::function<void()>& when_ready) {
  // The server takes one after the other, each by an address of its own.
  std::string addresses;
  std::vector<host::PreparedPort> ports;
  for (const Fd* listener : listeners) {
    Fd port(fcntl(listener->get(), F_DUPFD_CLOEXEC, 0));
    if (!port) throw Error::system("the port");
    fcntl(port.get(), F_SETFL, fcntl(port.get(), F_GETFL) | O_NONBLOCK);
    ports.push_back({.port = 5432, .ipv4 = true, .target = std::move(port), .queue = {}});
    addresses += (addresses.empty() ? "127.0.0." : ",127.0.0.") + std::to_string(ports.size());
  }
  cluster::Launch launch = database.package.launch(
      database.directory,
      with_settings(
          {"-D", "/data"},
          {"listen_addresses=" + addresses, "port=5432", "unix_socket_directories=", "logging_collector=off",
           "restart_after_crash=on", "max_files_per_process=" + std::to_string(files_for_each())}),
      open_for_reading("/dev/null"));
  launch.ports = std::move(ports);
  const int server = database.cluster.start(std::move(launch));
  database.stop.reaches(server, SIGINT);  // ends the sessions, then writes everything to the disk

  std::optional<int> status;
  bool ready = false;
  while (!ready && !(status = database.cluster.wait(server, Cluster::Clock::now() + 5ms)))
    ready = is_ready(database.directory);
  if (ready) when_ready();
  if (!status) status = database.cluster.wait(server);
  if (*status && (ready || !database.stop.asked()))
    throw Error("the postmaster ended with " + text(*status) + (ready ? "" : " before it was ready"));
}

// With some settings that ALTER SYSTEM takes, no server starts, and without a server nobody can take them
// back. So a start that comes to nothing is tried once more without them.
void start_somehow(const Database& database, const std::function<void()>& start, const bool& was_ready) {
  const fs::path settings = database.directory / "postgresql.auto.conf",
                 aside = settings.string() + ".refused";
  try {
    return start();
  } catch (const Error& error) {
    const bool any = files::read_if_present(settings, 10 << 20).value_or("").find('=') != std::string::npos;
    if (was_ready || database.stop.asked() || !any) throw;
    services::say(std::string("postgres did not start: ") + error.what() +
                  "; trying without the settings of ALTER SYSTEM, which are kept in " + aside.string());
  }
  fs::rename(settings, aside);
  try {
    start();
  } catch (const Error&) {
    if (!was_ready) fs::rename(aside, settings);  // something else was the reason
    throw;
  }
}

const std::string& setting(const services::Environment& configuration, const std::string& name) {
  for (const auto& [key, value] : configuration)
    if (key == name) return value;
  throw Error(name + " is missing from the configuration");
}

void run(const Fd& control, const Fd& listener, const std::optional<fs::path>& cache_dir,
         const std::function<void()>& when_ready) {
  const services::Environment configuration = services::read_configuration(control);
  if (std::any_of(configuration.begin(), configuration.end(),
                  [](auto& pair) { return pair.first == "TEST_FAIL"; }))
    throw Error("test hook: KIVO_TEST_TIER made this start fail");
  const fs::path directory = setting(configuration, "DATA_DIR");
  // The secret stays out of the database: whoever may read everything there, could sign keys with it.
  setting(configuration, "JWT_SECRET");
  const std::string& password = setting(configuration, "DB_PASSWORD");

  // These two last until the end of this process: other threads use them.
  const Package package(cache_dir);
  Cluster& cluster = *package.new_cluster().release();
  Stop& stop = *new Stop(cluster);
  Thread("parent", [&cluster, &stop, input = control.get()] {
    listen_to_parent(input, cluster, stop);
  }).detach();

  const Database database{directory, package, cluster, stop};
  keep_settings(directory, {{"log_checkpoints", "off"}});
  // Left by a killed server. None runs now: it would hold the lock that we were given.
  fs::remove(directory / "postmaster.pid");
  const Fd shortcut = host::listen_at_shortcut(host::local_address(listener.get()).port());
  std::vector<const Fd*> listeners = {&listener};
  if (shortcut) listeners.push_back(&shortcut);
  const bool first = setting(configuration, "PROVISION") == "1";
  bool was_ready = false;
  auto start = [&] {
    if (first) provision(database, password);
    if (stop.asked()) return;
    serve(database, listeners, [&] {
      was_ready = true;
      when_ready();
    });
  };
  start_somehow(database, start, was_ready);
}

}  // namespace

int run_postgres_guest(const std::optional<fs::path>& cache_dir) {
  Fd given[3];
  for (int i = 0; i < 3; ++i)
    if (fcntl(3 + i, F_GETFD) < 0) throw Error("postgres-guest is started by kivo-wasm itself");
  for (int i = 0; i < 3; ++i) given[i] = Fd(3 + i);

  auto& [listener, lock, status] = given;
  lock.release();                        // held until this process is gone with all its threads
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
    run(control, listener, cache_dir, [&] { report("ready"); });
    return 0;
  } catch (const std::exception& error) {
    report(std::string("error ") + error.what());
    throw;
  }
}

}  // namespace kivo::postgres
