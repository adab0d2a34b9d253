/*
 * Runs the database in a process that gets everything it needs through inherited descriptors. The
 * main thread reads the configuration from the control stream, builds the Server and stays in its
 * run, while a second thread goes on reading that stream for requests and stops the server when it
 * ends. The outcome of the start goes back as a single line through the status pipe.
 */
#include "runtime/postgres/guest.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <string>
#include <thread>

#include "common/error.h"
#include "common/files.h"
#include "runtime/host/shortcut.h"
#include "runtime/postgres/provision.h"
#include "runtime/postgres/server.h"
#include "runtime/postgres/settings_block.h"
#include "runtime/services/child.h"
#include "runtime/services/say.h"

namespace kivo::postgres {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// An orderly stop waits for the last session, but ends before our parent kills us, or the next run gives up
// waiting for the directory.
constexpr auto stop_limit = 25s;

// Until the end of this process.
void listen_to_parent(int control, Server& server) {
  char bytes[64];
  for (ssize_t size = 1; size > 0 || (size < 0 && errno == EINTR); size = read(control, bytes, sizeof bytes))
    if (size > 0 && bytes[0] == char(services::Request::PageOut)) server.page_out();
  // The stream has ended, because the parent closed it or is gone, or it can't be read any more.
  server.stop();
  // Usually the main thread returns within this time and the process ends under this sleep. What
  // follows is only for a stop that hangs, and _exit runs no destructors, which could wait for the
  // same threads.
  std::this_thread::sleep_for(stop_limit);
  services::say("postgres did not stop in time; it recovers at its next start");
  _exit(1);
}

const std::string& setting(const services::Environment& configuration, const std::string& name) {
  for (const auto& [key, value] : configuration)
    if (key == name) return value;
  throw Error(name + " is missing from the configuration");
}

void run(const Fd& control, Fd listener, Fd lock, const std::optional<fs::path>& cache_dir,
         const std::function<void()>& when_ready) {
  // Has to be finished before the thread below starts, since both read from the same descriptor.
  const services::Environment configuration = services::read_configuration(control);
  if (std::any_of(configuration.begin(), configuration.end(),
                  [](auto& pair) { return pair.first == "TEST_FAIL"; }))
    throw Error("test hook: KIVO_TEST_TIER made this start fail");
  const fs::path directory = setting(configuration, "DATA_DIR");
  // The secret stays out of the database: whoever may read everything there, could sign keys with it.
  setting(configuration, "JWT_SECRET");
  const std::string& password = setting(configuration, "DB_PASSWORD");
  // Asks the listener for its port while it is still here: it is moved into the options next.
  Fd shortcut = host::listen_at_shortcut(host::local_address(listener.get()).port());
  Server::Options options{.data = DataDir{directory, std::move(lock)},
                          .listener = std::move(listener),
                          .shortcut = std::move(shortcut)};
  if (setting(configuration, "PROVISION") == "1") options.statements = provision_roles_sql(password);

  // Lasts until the end of this process: other threads use it.
  Server& server = *new Server(Package(cache_dir), std::move(options));
  // Starts before the server runs, so that the parent can also stop one that is still starting.
  // The bare descriptor stays valid because the caller owns `control` beyond this function.
  Thread("parent", [&server, input = control.get()] { listen_to_parent(input, server); }).detach();
  keep_settings(directory, {{"log_checkpoints", "off"}});
  server.run(when_ready);
}

}  // namespace

int run_postgres_guest(const std::optional<fs::path>& cache_dir) {
  Fd given[3];
  // All three are checked before any is owned, so that a start by hand ends with a plain message
  // and closes nothing.
  for (int i = 0; i < 3; ++i)
    if (fcntl(3 + i, F_GETFD) < 0) throw Error("postgres-guest is started by kivo-wasm itself");
  for (int i = 0; i < 3; ++i) given[i] = Fd(3 + i);

  auto& [listener, lock, status] = given;
  // Closing the pipe after the line makes later calls do nothing. Line breaks within the message
  // become spaces, because the reader expects one line.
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
    run(control, std::move(listener), std::move(lock), cache_dir, [&] { report("ready"); });
    return 0;
  } catch (const std::exception& error) {
    // Says nothing if "ready" went out before: a failure while serving reaches only the caller.
    report(std::string("error ") + error.what());
    throw;
  }
}

}  // namespace kivo::postgres
