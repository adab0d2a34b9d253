// Whatever moment the application is killed at, no project is left half made, half changed or half gone, and
// no secret without a project.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <iostream>

#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/temporary.h"
#include "core/projects/manager.h"
#include "core/projects/password_check.h"

namespace {

std::atomic<int> steps_left = -1;

void step() {
  if (steps_left >= 0 && steps_left-- == 0) ::kill(::getpid(), SIGKILL);
}

}  // namespace

// Each change that others may see, or that outlives a power cut, is a step. These stand before the functions
// of the C library, for the libraries that we use, too.
extern "C" {
int fsync(int) {
  step();
  return 0;
}
int fdatasync(int) {
  step();
  return 0;
}
int rename(const char* from, const char* to) noexcept {
  step();
  return ::syscall(SYS_rename, from, to);
}
int mkdir(const char* path, mode_t mode) noexcept {
  step();
  return ::syscall(SYS_mkdir, path, mode);
}
int unlink(const char* path) noexcept {
  step();
  return ::syscall(SYS_unlink, path);
}
int unlinkat(int directory, const char* path, int flags) noexcept {
  step();
  return ::syscall(SYS_unlinkat, directory, path, flags);
}
}

namespace kivo::projects {
namespace {

namespace fs = std::filesystem;

const std::string old_password = "the first password", new_password = "the second password";

// Runs the action in a process of its own and tells whether it came to its end; false when it was killed.
bool completes(const std::function<void()>& action) {
  const pid_t child = ::fork();
  if (child == 0) {
    try {
      action();
    } catch (const std::exception& error) {
      std::cerr << error.what() << std::endl;
      ::_exit(1);
    }
    ::_exit(0);
  }
  int status = 0;
  ::waitpid(child, &status, 0);
  EXPECT_TRUE(status == 0 || (WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL));
  return status == 0;
}

struct Application {
  explicit Application(const fs::path& folder)
      : manager(loop.run(Manager::open(loop, {folder / "data", STAND_IN_RUNTIME,
                                              secrets::open_vault(folder / "vault", folder / "key"), 0}))) {}

  template <class T>
  T run(Task<T> task) {
    return loop.run(std::move(task));
  }

  kivo::Runtime loop{1};
  std::shared_ptr<Manager> manager;
};

size_t entries(const fs::path& folder) {
  return std::distance(fs::directory_iterator(folder), fs::directory_iterator());
}

void check(bool holds, const char* what) {
  if (!holds) throw Error(what);
}

// Runtimes that have lost their application are about to end.
void wait_for_runtimes(const fs::path& folder) {
  for (const auto& project : fs::directory_iterator(folder / "data/projects"))
    files::lock(files::private_file(project.path() / "postgres.lock"));
}

void check_order(const fs::path& folder) {
  Application application(folder);
  Manager& manager = *application.manager;
  for (const ProjectView& project : manager.list()) {
    check(project.state == State::stopped, "a project isn't stopped");
    const ProjectView started = application.run(manager.start(project.id));
    const bool renamed = started.name == "New";
    application.run(verify_database_password(started.sql_port, renamed ? new_password : old_password));
  }
  check(entries(folder / "vault") == manager.list().size(), "secrets without a project");
  check(entries(folder / "data/projects") == manager.list().size(), "a folder without a project");
  application.run(manager.shutdown());
}

class Crash : public testing::Test {
 protected:
  Crash() { files::atomic_write(before / "key", crypto::random_bytes(32)); }

  static void create(Application& application) {
    application.run(application.manager->create({.name = "Old", .database_password = old_password}));
  }

  void with_a_project() {
    ASSERT_TRUE(completes([&] {
      Application application(before.path());
      create(application);
      application.run(application.manager->shutdown());
    }));
  }

  void kill_at_every_step(const std::function<void(Application&)>& action) {
    int steps = 0;
    for (bool killed = true; killed; steps++) {
      SCOPED_TRACE(steps);
      Temporary folder;
      fs::copy(before.path(), folder.path(), fs::copy_options::recursive);
      killed = !completes([&] {
        Application application(folder.path());
        steps_left = steps;
        action(application);
        steps_left = -1;
        application.run(application.manager->shutdown());
      });
      wait_for_runtimes(folder.path());
      ASSERT_TRUE(completes([&] { check_order(folder.path()); }));
    }
    EXPECT_GT(steps, 5);
  }

  Temporary before;
};

TEST_F(Crash, WhileCreating) { kill_at_every_step(create); }

TEST_F(Crash, WhileUpdating) {
  with_a_project();
  kill_at_every_step([](Application& application) {
    const std::string id = application.manager->list().front().id;
    application.run(application.manager->update(id, {.name = "New", .database_password = new_password}));
  });
}

TEST_F(Crash, WhileRemoving) {
  with_a_project();
  kill_at_every_step([](Application& application) {
    application.run(application.manager->remove(application.manager->list().front().id));
  });
}

}  // namespace
}  // namespace kivo::projects
