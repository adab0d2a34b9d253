#include "runtime/compute/container/trial.h"

#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "common/error.h"
#include "common/files.h"
#include "common/process.h"
#include "runtime/compute/container/container.h"
#include "runtime/compute/container/tree.h"

namespace kivo::compute {
namespace {

// An empty tree, which apps could change.
class Directory {
 public:
  Directory() : path_(std::filesystem::temp_directory_path() / "kivo-trial-XXXXXX") {
    if (!mkdtemp(path_.data())) throw Error::system("cannot make " + path_);
    const uid_t user = app_user();
    if (geteuid() != user && chown(path_.c_str(), user, user) < 0)
      throw Error::system("cannot give " + path_ + " away");
  }
  ~Directory() { rmdir(path_.c_str()); }
  const std::string& path() const { return path_; }

 private:
  std::string path_;
};

}  // namespace

std::optional<std::string> container_obstacle(const std::filesystem::path& kivo_wasm) {
  try {
    const Directory directory;
    Pipe output = make_pipe();
    const Child trial = start({.program = kivo_wasm,
                               .arguments = {"compute-trial", directory.path()},
                               .descriptors = {{2, output.write.get()}}});
    output.write.reset();
    std::string reason = files::read(output.read, 64 << 10);
    if (trial.wait().success()) return std::nullopt;
    while (reason.ends_with('\n')) reason.pop_back();
    constexpr std::string_view name = "kivo-wasm: ";
    if (reason.starts_with(name)) reason.erase(0, name.size());
    return reason.empty() ? "a trial failed" : reason;
  } catch (const std::exception& error) {
    return error.what();
  }
}

void try_container(const std::filesystem::path& directory) {
  const Container made = start_container({.tree = directory,
                                          .name = "trial",
                                          .memory_mb = 16,
                                          .port = 8080,
                                          .doors = {80}});  // without a program
  kill(made.init, SIGKILL);
  waitpid(made.init, nullptr, 0);
}

}  // namespace kivo::compute
