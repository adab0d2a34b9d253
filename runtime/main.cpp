// kivo-wasm: the services of a project in one program.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <exception>
#include <map>
#include <string>

#include "common/error.h"
#include "common/files.h"
#include "common/process.h"
#include "runtime/compute/apps.h"
#include "runtime/compute/container/trial.h"
#include "runtime/postgres/guest.h"
#include "runtime/run/checks.h"
#include "runtime/run/desktop.h"
#include "runtime/run/options.h"
#include "runtime/run/paths.h"
#include "runtime/run/realtime_guest.h"
#include "runtime/run/run.h"
#include "runtime/services/artifacts.h"
#include "runtime/services/say.h"

namespace kivo::run {
namespace {

int describe(const Options&) {
  files::write(Fd(STDOUT_FILENO), json::to_text(describe_desktop()) + "\n");
  return 0;
}

int print_licenses(const Options&) try {
  files::write(Fd(STDOUT_FILENO), services::unpack(*services::find_artifact("licenses.txt")));
  return 0;
} catch (const Error& error) {
  // This arrives as an error and not as a signal because main() ignores SIGPIPE.
  if (error.number() == EPIPE) return 0;  // the reader has seen enough
  throw;
}

int run_compute_guest(const Options& options) {
  // The cache directory is looked up just when there is a machine; otherwise the guest runs
  // without one.
  const auto cache_dir = compute::has_machine() ? find_cache_dir(options.cache_dir) : std::nullopt;
  return compute::run_compute_guest(options.guest_name, cache_dir);
}

int try_container(const Options& options) {
  compute::try_container(options.guest_name);
  return 0;
}

// Where the application that started us waits for the readiness record.
Fd readiness_pipe() {
  // Asking for the descriptor's flags changes nothing and fails if it isn't open, so a wrong start
  // is reported here and not at the first write to it.
  if (fcntl(3, F_GETFD) < 0) throw Error::system("--desktop needs descriptor 3");
  return Fd(3);
}

int run(const Options& given) {
  Options options = given;
  std::optional<Desktop> desktop;
  if (options.desktop) {
    // The pipe is checked before anything is read from the standard input. The configuration is
    // read before check_options(), which sees the options as they are after that.
    desktop.emplace(Desktop{.settings = {}, .input = Fd(STDIN_FILENO), .readiness = readiness_pipe()});
    require_core_services();
    desktop->settings = read_desktop_configuration(desktop->input, options);
  }
  const Database database = check_options(options);
  return serve(options, database, std::move(desktop));
}

// What a subcommand leads to. The number that `follow` returns becomes the exit status of the
// program.
struct Road {
  const char* failure;  // what stands before an error's text
  int (*follow)(const Options&);
};

// Keyed by subcommand; the empty name is the plain start that serves a project. A name that
// parse_options() lets through must stand here, as main() looks it up with at() and outside its
// try block.
const std::map<std::string, Road> roads = {
    {"", {"", run}},
    {"desktop-info", {"", describe}},
    {"licenses", {"printing the licenses: ", print_licenses}},
    {"postgres-guest",
     {"postgres: ",
      [](const Options& options) {
        return postgres::run_postgres_guest(find_cache_dir(options.cache_dir));
      }}},
    {"realtime-guest", {"realtime: ", run_realtime_guest}},
    {"compute-guest", {"compute: ", run_compute_guest}},
    {"compute-trial", {"", try_container}},
};

}  // namespace
}  // namespace kivo::run

int main(int count, char** arguments) {
  using namespace kivo;
  // Comes first: a new descriptor gets the lowest free number, so if one of 0 to 2 were closed,
  // the next file opened would take its place.
  open_standard_streams();
  allow_many_descriptors();
  // Writing to a closed pipe or socket then fails with EPIPE, which the writer can handle, instead
  // of ending every service at once.
  std::signal(SIGPIPE, SIG_IGN);
  std::signal(SIGXFSZ, SIG_IGN);  // a file that grows too large is the writer's error
  const run::Parsed parsed = run::parse_options(count, arguments);
  // No options means that there is nothing to run, and the status says how to exit.
  if (!parsed.options) return parsed.status;
  const run::Road& road = run::roads.at(parsed.options->subcommand);
  try {
    return road.follow(*parsed.options);
  } catch (const std::exception& error) {
    services::say(std::string(road.failure) + error.what());
    return 1;
  }
}
