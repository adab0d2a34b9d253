// General guests: programs that run on a thread of their own, confined to what they are
// given here.
//
//   RunningGuest guest = start_general_guest({
//       .name = "rest",
//       .arguments = {"rest", "--port", "8080"},
//       .read_only_dirs = {{"/usr/share/rest", "/share"}},
//       .program = program,
//   });
//   guest.signal(SIGTERM);
//   Outcome outcome = guest.join();
#pragma once

#include <filesystem>

#include "common/thread.h"
#include "runtime/host/guest.h"

namespace kivo::host {

struct Launch {
  std::string name;  // of the thread, and in messages
  std::vector<std::string> arguments = {};
  Guest::Variables environment = {};

  // Each is seen by the guest under the path that stands second.
  using Path = std::filesystem::path;
  std::vector<std::pair<Path, std::string>> read_only_dirs = {}, writable_dirs = {};
  std::vector<std::pair<std::shared_ptr<const Image>, std::string>> image_dirs = {};
  std::vector<std::pair<Path, std::string>> file_mappings = {};  // of single files

  // Listening sockets: those that the guest finds open and is told of, and those that
  // its own bind() to a port takes over.
  std::vector<Fd> listeners = {};
  std::vector<std::pair<uint16_t, Fd>> ports = {};

  engine::Module program = {};
  bool threaded = false;     // imports a shared memory and may start threads
  int nice = 0;              // of these, as in nice(1): they give way to all that answer
  bool counts_bytes = true;  // see Guest
};

class RunningGuest {
 public:
  RunningGuest(RunningGuest&&) = default;
  ~RunningGuest();  // the guest runs on

  // Waits for the guest to end. To be called once.
  Outcome join();

  // Sends the number to the guest, which is free to ignore it. Throws an Error when the
  // guest no longer listens.
  void signal(uint8_t number);

  // Ends the guest, whether its code computes or waits: for one that ignores signals.
  // Its outcome is then an error.
  void kill();

  // Where the memory of a guest without threads lies, as it was at the start.
  std::optional<std::span<uint8_t>> memory() const;

 private:
  friend RunningGuest start_general_guest(Launch launch);
  RunningGuest() = default;

  struct Shared;  // with the guest's thread
  class ShownMemory;
  static void live(Launch launch, Shared& shared, Fd signal_socket);

  std::shared_ptr<Shared> shared_;
  Fd signal_socket_;
  Thread thread_;
};

// Throws an Error when no thread can be started. Whatever else goes wrong is the
// guest's outcome.
RunningGuest start_general_guest(Launch launch);

}  // namespace kivo::host
