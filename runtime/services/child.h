// A second copy of this program that runs one guest. It reads its configuration from standard input, and
// then single bytes that ask something of it. When that pipe closes, it stops; signals to our whole group
// don't stop it, for others may still need it.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/async/task.h"
#include "common/fd.h"
#include "runtime/services/guest.h"

namespace kivo::services {

struct ChildPlan {
  std::optional<std::filesystem::path> cache_dir;
  std::vector<std::string> command;              // the subcommand and what follows it
  std::map<std::string, std::string> variables;  // it gets our environment, and these
  Environment configuration;                     // for its standard input
  std::map<int, int> descriptors;                // its number, and our descriptor for it
  int reports = -1;                              // its number for the pipe on which it tells Reports
};

class GuestChild : public GuestRun {
 public:
  // `ended` runs on `loop`, once, and not after the destructor. Throws an Error.
  GuestChild(Executor loop, const ChildPlan& plan, std::function<void(End)> ended);
  ~GuestChild() override;

  pid_t id() const;
  void ask(Request request) override;
  void on_report(std::function<void(Report)> hear) override;
  void stop(int signal = 0) override;  // closes the pipe; another call does nothing
  void kill() override;

 private:
  struct Process;
  static Task<> watch(std::shared_ptr<Process> process);
  static Task<> listen(std::shared_ptr<Process> process, Fd reports);

  std::shared_ptr<Process> process_;  // also held by the task that waits for its end
};

Launch in_child(Executor loop, ChildPlan plan);

// The child's side: reads the configuration from `input` and leaves what follows unread.
Environment read_configuration(const Fd& input);

// What comes up to and including `last`, or before that ends or reaches `limit` bytes. What follows stays
// in the pipe.
std::string read_through(const Fd& input, char last, size_t limit);

}  // namespace kivo::services
