// Guests on threads of this process.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "common/async/task.h"
#include "runtime/host/launch.h"
#include "runtime/services/guest.h"

namespace kivo::services {

class GuestThread : public GuestRun {
 public:
  // `ended` runs on `loop`, once, and not after the destructor. Throws an Error.
  GuestThread(Executor loop, host::Launch launch, std::function<void(End)> ended);
  ~GuestThread() override;

  void stop(int signal) override;
  void kill() override;

 private:
  struct Shared;  // with the thread that waits for the end
  std::shared_ptr<Shared> shared_;
};

// A program with all that it needs, to be started again and again.
struct GuestProgram {
  std::string name;
  engine::Module program;
  std::vector<std::string> arguments;
  Environment environment;
  std::vector<std::pair<std::filesystem::path, std::string>> read_only_dirs = {}, writable_dirs = {};
  std::vector<std::pair<std::shared_ptr<const host::Image>, std::string>> image_dirs = {};
  std::vector<int> listeners = {};  // stay open here: who connects between two starts is served by the next
};

Launch on_thread(Executor loop, GuestProgram program);

}  // namespace kivo::services
