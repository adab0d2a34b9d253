// Whatever moment the application is killed at, or the disk is full from, no project is left half made, half
// changed or half gone, and no secret without a project.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <iostream>

#include "common/beside.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/temporary.h"
#include "core/projects/functions.h"
#include "core/projects/manager.h"
#include "core/projects/password_check.h"

namespace {

std::atomic<int> steps_left = -1;  // negative: no trouble
std::atomic<bool> disk_full = false;

// Whether the step may be taken.
bool step() {
  if (steps_left < 0) return true;
  if (steps_left > 0) return steps_left--, true;
  if (!disk_full) ::kill(::getpid(), SIGKILL);
  errno = ENOSPC;
  return false;
}

// What the registry's journal is for is SQLite's affair, and tested there.
bool is_journal(int file) {
  std::error_code none;
  return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file), none)
      .string()
      .ends_with("-journal");
}

int sync(int file) { return is_journal(file) || step() ? 0 : -1; }

}  // namespace

// Each change that others may see, or that outlives a power cut, is a step. These stand before the functions
// of the C library, for the libraries that we use, too.
extern "C" {
int fsync(int file) { return sync(file); }
int fdatasync(int file) { return sync(file); }
int rename(const char* from, const char* to) noexcept {
  return step() ? ::syscall(SYS_rename, from, to) : -1;
}
int mkdir(const char* path, mode_t mode) noexcept { return step() ? ::syscall(SYS_mkdir, path, mode) : -1; }
int unlink(const char* path) noexcept {
  step();  // needs no room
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
      : manager(loop.run(Manager::open(loop, {folder / "data", beside("stand_in_runtime"),
                                              secrets::open_vault(folder / "vault", folder / "key"), 0}))) {}

  template <class T>
  T run(Task<T> task) {
    return loop.run(std::move(task));
  }

  Loops loop{1};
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

// Every project is either as before or as asked, and works.
void check_projects(Application& application) {
  for (const ProjectView& project : application.manager->list()) {
    if (project.state == State::deleting) {
      application.run(application.manager->remove(project.id));
      continue;
    }
    const ProjectView started = application.run(application.manager->start(project.id));
    application.run(verify_database_password(*application.manager->installation(), started.id,
                                             started.sql_port,
                                             started.name == "New" ? new_password : old_password));
  }
}

void check_order(const fs::path& folder) {
  Application application(folder);
  for (const ProjectView& project : application.manager->list_all())
    application.run(application.manager->turn(project.id));  // once what was to go has gone
  for (int i = 0; i < 100 && entries(folder / "vault") > application.manager->list_all().size(); ++i)
    ::usleep(50'000);  // its secrets go last
  const auto projects = application.manager->list();
  for (const ProjectView& project : projects)
    check(project.state == State::stopped, "a project isn't stopped");
  check_projects(application);
  check(entries(folder / "vault") == projects.size(), "secrets without a project");
  check(entries(folder / "data/projects") == projects.size(), "a folder without a project");
  application.run(application.manager->shutdown());
}

class Crash : public testing::Test {
 protected:
  Crash() {
    ::signal(SIGPIPE, SIG_IGN);  // as the application does
    files::atomic_write(before / "key", crypto::random_bytes(32));
  }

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

  void disturb_at_every_step(const std::function<void(Application&)>& action) {
    int steps = 0;
    for (bool killed = true; killed; steps++) {
      SCOPED_TRACE(steps);
      killed = !run(action, steps, false);
      run(action, steps, true);
    }
    EXPECT_GT(steps, 5);
  }

  // Whether the application came to its end.
  bool run(const std::function<void(Application&)>& action, int steps, bool full) {
    Temporary folder;
    fs::copy(before.path(), folder.path(), fs::copy_options::recursive);
    const bool completed = completes([&] {
      Application application(folder.path());
      disk_full = full;
      steps_left = steps;
      try {
        action(application);
      } catch (const Error&) {
        check(full, "failed without a reason");
      }
      steps_left = -1;
      if (full) check_projects(application);
      application.run(application.manager->shutdown());
    });
    wait_for_runtimes(folder.path());
    EXPECT_TRUE(completes([&] { check_order(folder.path()); })) << (full ? "disk full" : "killed");
    return completed;
  }

  Temporary before;
};

TEST_F(Crash, WhileCreating) { disturb_at_every_step(create); }

TEST_F(Crash, WhileUpdating) {
  with_a_project();
  disturb_at_every_step([](Application& application) {
    const std::string id = application.manager->list().front().id;
    application.run(application.manager->update(id, {.name = "New", .database_password = new_password}));
  });
}

TEST_F(Crash, WhileSwitchingFunctions) {
  with_a_project();
  disturb_at_every_step([](Application& application) {
    const std::string id = application.manager->list().front().id;
    const std::uint64_t revision = application.manager->functions(id).settings().revision;
    application.run(save_function_settings(application.manager, id, false, revision, {}));
  });
}

TEST_F(Crash, WhileRemoving) {
  with_a_project();
  disturb_at_every_step([](Application& application) {
    application.run(application.manager->remove(application.manager->list().front().id));
  });
}

}  // namespace
}  // namespace kivo::projects
