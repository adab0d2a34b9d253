#include "runtime/postgres/server.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>

#include "common/beneath.h"
#include "common/error.h"
#include "common/files.h"
#include "runtime/services/say.h"

namespace kivo::postgres {
namespace {

using namespace std::chrono_literals;
using cluster::Cluster;

constexpr uint16_t port = 5432;  // as the server sees it
constexpr size_t most_waiting = 64;
constexpr const char* state_file = "postmaster.pid";

// What the server can't do without here. Given with the command, it holds over the user's settings, and the
// server tells who tries to change it. Connections are encrypted at the program's own port.
std::vector<std::string> with_settings(std::vector<std::string> arguments,
                                       const std::vector<std::string>& more) {
  const std::vector<std::string> always = {"wal_level=logical", "ssl=off", "dynamic_shared_memory_type=sysv",
                                           "hba_file=/data/pg_hba.conf"};
  for (auto* settings : {&always, &more})
    for (const std::string& setting : *settings) arguments.insert(arguments.end(), {"-c", setting});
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

// For a server that may not be the last to listen there.
Fd copy(const Fd& listener) {
  Fd copied(fcntl(listener.get(), F_DUPFD_CLOEXEC, 0));
  if (!copied) throw Error::system("the port");
  fcntl(copied.get(), F_SETFL, fcntl(copied.get(), F_GETFL) | O_NONBLOCK);
  return copied;
}

// The server keeps its state in the eighth line of a file: "starting", "ready", "stopping".
bool is_ready(host::Tree& data) {
  char text[1000];
  std::string_view rest;
  try {
    const iovec place{text, sizeof text};
    rest = {text, data.open(state_file, {.follow = false, .read = true})->read_at({&place, 1}, 0)};
  } catch (host::Errno) {  // it isn't there yet
  }
  for (int line = 1; line < 8; ++line) rest.remove_prefix(std::min(rest.find('\n'), rest.size() - 1) + 1);
  return rest.starts_with("ready");
}

// The services need a database of the name postgres. Its owner may have renamed or dropped it: this brings it
// back, from the database template1. It fails where postgres isn't missing.
struct Return {
  const char *statements, *message;
};
Return return_of_postgres(host::Tree& data) {
  try {
    data.status_of("base/5", false);  // where the first one always lies
  } catch (host::Errno) {
    return {"create database postgres;\n\n",
            "the database postgres had been dropped; the services get a new, empty one"};
  }
  return {
      "do $$ begin execute (select format('alter database %I rename to postgres', datname)"
      " from pg_database where oid = 5); end $$;\n\n",
      "the database postgres had been renamed; it has its name again, for the services need it"};
}

}  // namespace

Server::Server(const Package& package, Options options)
    : package_(package),
      options_(std::move(options)),
      data_(options_.data ? data_on_disk(options_.data->path) : package_.new_data()),
      cluster_(package_.new_cluster(options_.stuck)) {
  if (!options_.listener && !options_.in_process)
    throw Error("a server without a listener has to be reached in process");
  if (!options_.data && options_.statements.empty())
    throw Error("a new data directory needs a password to set on the postgres role");
  if (options_.in_process && options_.listener && !host::local_address(options_.listener.get()).is_v4())
    throw Error("the TCP listener of queue port " + std::to_string(port) + " is not IPv4");
  if (options_.in_process) queue_ = std::make_shared<host::AcceptQueue>(port, most_waiting);
}

Server::~Server() {
  loop_.reset();
  if (queue_) queue_->close();
  if (cluster_->end()) return;
  // What is stuck may write once more: its memory stays, and the lock on its directory.
  (void)cluster_.release();
  if (options_.data) options_.data->lock.release();
}

void Server::run(const std::function<void()>& when_ready) {
  // Whoever waits in the queue at the end, waits in vain.
  const std::shared_ptr<void> at_end(nullptr, [this](void*) {
    if (queue_) queue_->close();
  });
  // Left by a killed server. None runs now: it would hold the lock.
  if (options_.data) beneath::remove(options_.data->path / state_file);
  options_.data ? run_somehow(when_ready) : run_once(when_ready);
}

// With some settings that ALTER SYSTEM takes, no server starts, and without a server nobody can take them
// back. So a start that comes to nothing is tried once more without them.
void Server::run_somehow(const std::function<void()>& when_ready) {
  const std::string settings = "postgresql.auto.conf", aside = settings + ".refused";
  const std::filesystem::path& directory = options_.data->path;
  const Fd folder(open(directory.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  bool was_ready = false;
  auto run = [&] {
    run_once([&] {
      was_ready = true;
      when_ready();
    });
  };
  try {
    return run();
  } catch (const Error& error) {
    const bool any = beneath::read(directory, settings, 10 << 20).value_or("").find('=') != std::string::npos;
    if (was_ready || asked_to_stop() || cluster_->failure() || !any) throw;
    services::say(std::string("postgres did not start: ") + error.what() +
                  "; trying without the settings of ALTER SYSTEM, which are kept in " +
                  (directory / aside).string());
  }
  beneath::rename(folder.get(), settings, folder.get(), aside);
  try {
    run();
  } catch (const Error&) {
    if (!was_ready)
      beneath::rename(folder.get(), aside, folder.get(), settings);  // something else was the reason
    throw;
  }
}

void Server::run_once(const std::function<void()>& when_ready) {
  if (!options_.statements.empty()) set_up();
  if (!asked_to_stop()) serve(when_ready);
}

void Server::set_up() {
  int status = run_alone("postgres", options_.statements);
  if (status && !asked_to_stop()) {
    const Return back = return_of_postgres(*data_);
    if (run_alone("template1", back.statements) == 0) {
      services::say(back.message);
      status = run_alone("postgres", options_.statements);
    }
  }
  if (status && !asked_to_stop()) throw Error("setting up roles and schemas failed (" + text(status) + ")");
}

// Without clients. How it ended, as waitpid() tells it.
int Server::run_alone(const std::string& database, const std::string& text) {
  Fd statements(memfd_create("statements", MFD_CLOEXEC));
  if (!statements) throw Error::system("memfd_create");
  files::write(statements, text);
  lseek(statements.get(), 0, SEEK_SET);
  std::vector<std::string> arguments = with_settings(
      {"--single", "-j", "-D", "/data"},
      {"exit_on_error=on", "log_checkpoints=off", "log_statement=none", "log_min_duration_statement=-1",
       "log_min_error_statement=panic", "default_transaction_read_only=off", "statement_timeout=0",
       "transaction_timeout=0", "synchronous_commit=local"});
  arguments.push_back(database);
  const int run = start(std::move(arguments), std::move(statements), {}, SIGKILL);  // nothing is lost by that
  return *wait(run, Cluster::Clock::time_point::max());
}

void Server::serve(const std::function<void()>& when_ready) {
  // The server takes one port after the other, each by an address of its own.
  std::vector<host::PreparedPort> ports;
  auto offer = [&](auto target, std::shared_ptr<host::AcceptQueue> queue) {
    ports.push_back({.port = port,
                     .ipv4 = true,
                     .target = std::move(target),
                     .queue = std::move(queue),
                     .is_private = true});
  };
  if (queue_ && options_.listener) {
    offer(host::local_address(options_.listener.get()), queue_);
    loop_.emplace(copy(options_.listener), queue_);
  } else if (queue_) {
    offer(std::monostate(), queue_);
  } else {
    offer(copy(options_.listener), nullptr);
  }
  if (options_.shortcut) offer(copy(options_.shortcut), nullptr);

  std::vector<std::string> settings = {
      ports.size() == 1 ? "listen_addresses=127.0.0.1" : "listen_addresses=127.0.0.1,127.0.0.2",
      "port=" + std::to_string(port), "unix_socket_directories=", "logging_collector=off",
      "max_files_per_process=" + std::to_string(files_for_each())};
  if (!options_.data)
    settings.insert(settings.end(), {"fsync=off", "synchronous_commit=off", "full_page_writes=off"});
  settings.insert(settings.end(), options_.settings.begin(), options_.settings.end());

  // SIGINT ends the sessions, then writes everything to the disk.
  const int server = start(with_settings({"-D", "/data"}, settings), open_for_reading("/dev/null"),
                           std::move(ports), SIGINT);

  std::optional<int> status;
  bool ready = false;
  while (!ready && !(status = wait(server, Cluster::Clock::now() + 5ms))) ready = is_ready(*data_);
  if (ready) when_ready();
  if (!status) status = wait(server, Cluster::Clock::time_point::max());
  if (*status && (ready || !asked_to_stop()))
    throw Error("the postmaster ended with " + text(*status) + (ready ? "" : " before it was ready"));
}

int Server::start(std::vector<std::string> arguments, Fd input, std::vector<host::PreparedPort> ports,
                  int stop_signal) {
  cluster::Launch launch = package_.launch(data_, std::move(arguments), std::move(input));
  launch.ports = std::move(ports);
  const int process = cluster_->start(std::move(launch));
  Lock guard(lock_);
  process_ = process;
  stop_signal_ = stop_signal;
  if (stopping_) pass_on();
  return process;
}

std::optional<int> Server::wait(int process, Cluster::Clock::time_point deadline) {
  auto status = cluster_->wait(process, deadline);
  if (!status)
    if (auto failure = cluster_->failure()) throw Error("quarantined: " + *failure);
  return status;
}

bool Server::asked_to_stop() {
  Lock guard(lock_);
  return stopping_;
}

void Server::stop() {
  Lock guard(lock_);
  stopping_ = true;
  if (queue_) queue_->close();
  pass_on();
}

void Server::pass_on() try {
  cluster_->signal(process_, stop_signal_);
} catch (host::Errno) {  // there is none, or it has ended
}

}  // namespace kivo::postgres
