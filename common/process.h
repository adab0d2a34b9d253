// Other programs, started and ended. A child gets the descriptors, the environment and
// the directory that its command names, and nothing else of ours.
//
//   Pipe control = make_pipe();
//   Child runtime = start({
//       .program = "/usr/bin/kivo-wasm",
//       .arguments = {"--desktop"},
//       .environment = {{"LANG", "C.UTF-8"}},
//       .descriptors = {{0, control.read.get()}, {2, 2}},
//       .session = true,
//   });
//   control.read.reset();  // only the child's end keeps the pipe open now
//   ExitStatus status = co_await runtime.ended();
#pragma once

#include <sys/types.h>

#include <chrono>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "common/async/task.h"
#include "common/fd.h"

namespace kivo {

// Both ends close on exec, so that only a child that is given one has it.
struct Pipe {
  Fd read, write;
};
Pipe make_pipe();

struct Account {
  uid_t user;
  gid_t group;
};

std::map<std::string, std::string> own_environment();

struct Command {
  std::filesystem::path program;       // a path: PATH is not searched
  std::vector<std::string> arguments;  // after the program's own name
  std::map<std::string, std::string> environment;
  std::filesystem::path directory;  // empty: ours

  // The child's number, and our descriptor for it, which stays open here. Those of 0, 1
  // and 2 that are not named are the null device.
  std::map<int, int> descriptors;

  // Leads a session and a process group of its own; else it stays in our group.
  bool session = false;

  // Ignores SIGINT and SIGTERM, which a terminal or a service manager sends to our whole group: it waits for
  // our own word.
  bool ignores_stop_signals = false;

  // Is killed when this process ends, however it ends.
  bool dies_with_us = false;

  // Runs as someone else, which only root can ask for.
  std::optional<Account> account;
};

struct ExitStatus {
  int code = 0;    // of a child that exited
  int signal = 0;  // that ended it, else 0
  bool core_dumped = false;

  bool success() const { return code == 0 && signal == 0; }
  std::string text() const;  // "exit status: 3", "signal: 9 (SIGKILL)"
};

// A child that runs or has ended. Its identifier stays its own until this object goes,
// so a signal never reaches a stranger. What then still runs of the child is killed: with
// a session of its own, everything in its group.
class Child {
 public:
  Child() = default;
  Child(Child&& other) noexcept;
  Child& operator=(Child&& other) noexcept;
  ~Child();

  pid_t id() const { return id_; }
  explicit operator bool() const { return id_ > 0; }

  // May be asked for from several threads, and again after the end.
  ExitStatus wait() const;                   // blocks its thread
  std::optional<ExitStatus> status() const;  // nothing while it runs
  Task<ExitStatus> ended() const;            // can be cancelled; the child runs on

  // To the child alone. Does nothing after its end.
  void signal(int number) const;

  // Ends the child at once, with its whole group if it leads one. Doesn't wait.
  void kill() const;

 private:
  friend Child start(const Command& command);
  pid_t id_ = 0;
  bool leads_group_ = false;
  Fd exit_;
};

// Throws an Error with the system's reason when the program can't be run.
Child start(const Command& command);

// Lets this process have as many files and connections as the system allows it. What start() runs gets the
// usual limit back; whoever starts a program otherwise restores that in the child, which is safe after a
// fork.
void allow_many_descriptors();
void restore_descriptor_limit();

// The upper half of all descriptors is kept for work of our own, so that no number of clients can stop it.
// Whether the next one would be of those.
bool are_descriptors_scarce();

}  // namespace kivo
