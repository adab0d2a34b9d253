// run-postgres: runs the database guest like the program `postgres` itself, for the build, which makes a data
// directory with it, and for people who work on that guest.
//
//   run-postgres MODULE CACHE PORT [+]FOLDER[=PATH]... -- ARGUMENT...
//
// CACHE keeps compiled code. The guest may listen on its port 5432, which is PORT of this machine, or none if
// that is 0. It sees each FOLDER under the same path, or under PATH, and may write there, but not below /pg.
// Of +FOLDER it gets a copy in memory: what it does to that, is forgotten at its end. Environment and
// standard streams are these. SIGINT, SIGTERM, SIGQUIT and SIGHUP go to the first process. SIGUSR1 kills the
// one whose number comes with it: /bin/kill -q NUMBER -s USR1.
#include <fcntl.h>
#include <sys/socket.h>

#include <algorithm>
#include <csignal>

#include "common/files.h"
#include "common/print.h"
#include "runtime/host/image.h"
#include "runtime/host/memory_files.h"
#include "runtime/postgres/cluster/cluster.h"

namespace kivo {
namespace {

using cluster::Cluster;

Fd listen_at(uint16_t port) {
  const auto address = host::Address::loopback(port);
  Fd socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  int yes = 1;
  setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
  if (bind(socket.get(), &address.any, address.size()) || listen(socket.get(), SOMAXCONN))
    throw Error::system("cannot listen at port " + std::to_string(port));
  return socket;
}

std::shared_ptr<host::Descriptor> open_folder(std::string given) {
  const bool copy = given.starts_with('+');
  if (copy) given.erase(0, 1);
  const size_t equals = given.rfind('=');
  const std::string path = given.substr(0, equals),
                    name = equals == given.npos ? path : given.substr(equals + 1);
  if (copy) {
    const auto image = host::Image::open(host::write_image(host::pack_directory(path)));
    return host::memory_directory(host::memory_copy(image), name, name != "/pg");
  }
  Fd folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!folder) throw Error::system("opening " + path);
  return host::host_directory(std::move(folder), name, name != "/pg");
}

int run(std::span<char*> given) {
  const auto rest = std::ranges::find(given, std::string_view("--"));
  if (rest - given.begin() < 3 || given.end() - rest < 2)
    throw Error("usage: run-postgres MODULE CACHE PORT [+]FOLDER[=PATH]... -- ARGUMENT...");

  sigset_t signals;  // for this thread alone to take; the others inherit the mask
  sigemptyset(&signals);
  for (int signal : {SIGINT, SIGTERM, SIGQUIT, SIGHUP, SIGUSR1}) sigaddset(&signals, signal);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);

  cluster::Launch launch{.arguments = {rest + 1, given.end()}, .descriptors = {}};
  for (char** variable = environ; *variable; ++variable) launch.environment.emplace_back(*variable);
  for (int stream : {0, 1, 2}) launch.descriptors.insert(host::standard_stream(stream));
  std::shared_ptr<cluster::Libraries> libraries;
  for (auto folder = given.begin() + 3; folder != rest; ++folder) {
    auto opened = std::dynamic_pointer_cast<host::Directory>(open_folder(*folder));
    if (opened->name == "/pg") libraries = std::make_shared<cluster::Libraries>(opened, "/pg", given[1]);
    launch.descriptors.insert(std::move(opened));
  }
  if (const int port = atoi(given[2]))
    launch.ports.push_back({.port = 5432, .ipv4 = true, .target = listen_at(uint16_t(port)), .queue = {}});

  const std::string module = files::read(given[0], size_t(1) << 30);
  const std::span bytes(reinterpret_cast<const uint8_t*>(module.data()), module.size());
  Cluster cluster(
      std::make_shared<cluster::Program>(engine::Module::compile(bytes, cluster::settings, given[1])),
      libraries);
  const int first = cluster.start(std::move(launch));
  for (;;) {
    const timespec moment{0, 10'000'000};
    siginfo_t info;
    const int signal = sigtimedwait(&signals, &info, &moment);
    try {
      if (signal > 0)
        signal == SIGUSR1 ? cluster.signal(info.si_value.sival_int, SIGKILL) : cluster.signal(first, signal);
    } catch (host::Errno) {
      print_line("there is no such process");
    }
    if (auto status = cluster.wait(first, Cluster::Clock::now()))
      return *status & 0x7f ? 128 + (*status & 0x7f) : *status >> 8;
  }
}

}  // namespace
}  // namespace kivo

int main(int count, char** arguments) {
  kivo::open_standard_streams();
  std::signal(SIGPIPE, SIG_IGN);
  try {
    return kivo::run({arguments + 1, arguments + count});
  } catch (const std::exception& error) {
    kivo::print_line(error.what());
    return 1;
  }
}
