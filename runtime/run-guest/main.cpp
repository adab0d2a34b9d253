// run-guest: runs a WebAssembly module as a general guest, for people who write guests.
#include <sys/socket.h>

#include <CLI/CLI.hpp>
#include <algorithm>
#include <condition_variable>
#include <thread>

#include "common/files.h"
#include "common/numbers.h"
#include "common/print.h"
#include "runtime/host/address.h"
#include "runtime/host/image.h"
#include "runtime/host/launch.h"

namespace kivo {
namespace {

using host::Address, host::Launch, host::RunningGuest;
using std::chrono::milliseconds;

std::pair<std::string, std::string> split(const std::string& text, std::string_view separator) {
  size_t at = text.find(separator);
  if (at == std::string::npos) throw CLI::ValidationError(text + " has no " + std::string(separator));
  return {text.substr(0, at), text.substr(at + separator.size())};
}

int number(const std::string& text, int most) {
  const auto number = read_number<int>(text);
  if (!number || *number < 0 || *number > most)
    throw CLI::ValidationError(text + " is no number up to " + std::to_string(most));
  return *number;
}

Fd listen_at(const std::string& text) {
  auto address = Address::parse(text);
  if (!address) throw CLI::ValidationError(text + " is no address");
  Fd socket(::socket(address->any.sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
  int yes = 1;
  if (!socket || setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes) ||
      bind(socket.get(), &address->any, address->size()) || listen(socket.get(), SOMAXCONN))
    throw Error::system("cannot listen at " + text);
  return socket;
}

struct Signal {
  uint8_t number;
  milliseconds at;
};

// Sends the signals at their times, until the guest has ended.
void send_signals(std::stop_token ended, RunningGuest& guest, std::vector<Signal> signals) {
  const auto start = std::chrono::steady_clock::now();
  std::ranges::stable_sort(signals, {}, &Signal::at);
  std::mutex mutex;
  std::condition_variable_any never;
  std::unique_lock lock(mutex);
  for (const Signal& signal : signals) {
    never.wait_until(lock, ended, start + signal.at, [] { return false; });
    if (ended.stop_requested()) return;
    try {
      guest.signal(signal.number);
    } catch (const Error&) {
      return;  // it ended just now
    }
  }
}

// Each option adds to one field of the launch, in the order given.
int run(int count, char** arguments) {
  Launch launch;
  std::vector<Signal> signals;
  std::filesystem::path cache;

  CLI::App app("Runs a WebAssembly module with what it is given here, and nothing else.", "run-guest");
  app.footer("MODULE [ARGUMENT]... follow the options. The guest's standard streams are these.");
  app.prefix_command();  // what follows the module belongs to the guest
  auto each = [&](const char* option, const char* value, const char* help, auto add) {
    app.add_option_function<std::vector<std::string>>(
           option,
           [add](const std::vector<std::string>& given) {
             for (const std::string& text : given) add(text);
           },
           help)
        ->type_name(value)
        ->expected(1)
        ->allow_extra_args(false)
        ->take_all();
  };
  app.add_option("--name", launch.name, "Name in messages and of threads; else the module's")
      ->type_name("NAME");
  each("--env", "NAME=VALUE", "Environment variable",
       [&](auto& text) { launch.environment.push_back(split(text, "=")); });
  each("--dir", "HOST::GUEST", "Directory that the guest may read",
       [&](auto& text) { launch.read_only_dirs.push_back(split(text, "::")); });
  each("--rw-dir", "HOST::GUEST", "Directory that the guest may also change",
       [&](auto& text) { launch.writable_dirs.push_back(split(text, "::")); });
  each("--image", "FILE::GUEST", "Image of a directory, made by make-image", [&](auto& text) {
    auto [file, guest] = split(text, "::");
    launch.image_dirs.emplace_back(host::Image::map(file), guest);
  });
  each("--file", "HOST::GUEST", "Single file", [&](auto& text) {
    auto [file, guest] = split(text, "::");
    launch.file_mappings.emplace_back(std::filesystem::absolute(file), guest);
  });
  each("--listen", "ADDRESS:PORT", "Listener, named in KIVO_LISTEN_FDS",
       [&](auto& text) { launch.listeners.push_back(listen_at(text)); });
  each("--port", "GUESTPORT=ADDRESS:PORT", "Port that the guest may bind to", [&](auto& text) {
    auto [port, address] = split(text, "=");
    launch.ports.emplace_back(uint16_t(number(port, 65535)), listen_at(address));
  });
  app.add_flag("--threaded", launch.threaded, "Let the guest start threads on a memory that it imports");
  each("--signal", "NUMBER@MILLISECONDS", "Signal to send after that time", [&](auto& text) {
    auto [signal, time] = split(text, "@");
    signals.push_back({uint8_t(number(signal, 255)), milliseconds(number(time, INT32_MAX))});
  });
  app.add_option("--cache", cache, "Folder that keeps compiled code for the next run")->type_name("DIR");

  try {
    app.parse(count, arguments);
    launch.arguments = app.remaining();
    if (!launch.arguments.empty() && launch.arguments[0] == "--")
      launch.arguments.erase(launch.arguments.begin());
    if (launch.arguments.empty()) throw CLI::RequiredError("MODULE");
  } catch (const CLI::ParseError& error) {
    return app.exit(error);
  }

  const std::filesystem::path module = launch.arguments[0];
  if (launch.name.empty()) launch.name = module.stem();
  const std::string bytes = files::read(module, size_t(1) << 30);
  launch.program = engine::Module::compile({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()},
                                           launch.threaded ? engine::with_threads : engine::with_all, cache);

  RunningGuest guest = start_general_guest(std::move(launch));
  std::jthread sender(send_signals, std::ref(guest), std::move(signals));
  host::Outcome outcome = guest.join();
  if (outcome.error) throw *outcome.error;
  print_line("outcome: exit " + std::to_string(outcome.status));
  return outcome.status;
}

}  // namespace
}  // namespace kivo

int main(int count, char** arguments) {
  kivo::open_standard_streams();
  try {
    return kivo::run(count, arguments);
  } catch (const std::exception& error) {
    kivo::print_line(std::string("outcome: error ") + error.what());
    return 1;
  }
}
