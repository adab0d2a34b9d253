/*
 * Exports a project under the manager's turn, which keeps others from changing it meanwhile. One
 * overload takes the turn, and stops and restarts the project where that is allowed; the other
 * does the export for whoever holds a turn. Files are read and packed on the blocking pool. From
 * there the key is asked of a clerk by way of the executor, which therefore must not be blocked
 * itself.
 */
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_future.hpp>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/beneath.h"
#include "common/clock.h"
#include "common/crypto.h"
#include "common/desktop_protocol.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/mutex.h"
#include "common/version.h"
#include "core/backups/archive.h"
#include "core/backups/backups.h"
#include "core/backups/limits.h"
#include "core/clerks/clerks.h"
#include "core/projects/replacement.h"

namespace kivo::backups {
namespace fs = std::filesystem;
using projects::Manager;
using namespace std::chrono_literals;

// Refuses what couldn't be read whole, or not without changing meanwhile.
static fs::path settled_directory(Manager& manager, const projects::Project& project) {
  if (project.state != projects::State::stopped || project.temporary)
    throw Error("Stop the project before exporting a backup");
  if (manager.installation()->registry.pending(project.id))
    throw Error("Finish the pending settings update before exporting");
  const fs::path directory = manager.installation()->registry.project_directory(project.id);
  // Postgres writes PG_VERSION when it initializes a data directory, so without it there is no
  // database yet.
  if (!beneath::has_file(directory / "postgres", "PG_VERSION")) throw named_error("nothing_to_back_up");
  return directory;
}

// Keeps a reference only: the manager has to outlive the check.
Check while_open(const Manager& manager) {
  return [&manager] {
    if (manager.closing()) throw named_error("shutting_down");
  };
}

Stretch by_clerk(const Manager& manager, Executor executor) {
  // Captures nothing and takes its arguments by value, so the coroutine has them in its own frame
  // while it is suspended.
  const auto stretch = [](std::shared_ptr<clerks::Clerks> clerks, std::string passphrase, std::string salt,
                          int factor) -> Task<std::string> {
    clerks::Clerk clerk = co_await clerks->take();
    auto answer =
        co_await clerk.ask(clerk::Scrypt{crypto::to_base64(salt), factor}, std::move(passphrase), 1min);
    co_return co_await answer.text.text();
  };
  return [clerks = manager.installation()->clerks, executor, stretch](auto&&... asked) {
    // Held until the answer is there. Two backups at 256 MB each would otherwise want 512 MB at
    // once.
    static Mutex one_at_a_time;  // the machine has to have room for it
    Lock lock(one_at_a_time);
    return boost::asio::co_spawn(executor, stretch(clerks, asked...), boost::asio::use_future).get();
  };
}

Task<> export_project(std::shared_ptr<Manager> manager, std::string id, std::string passphrase, Fd file,
                      Progress progress, Running running) {
  // Comes first, so that a passphrase of the wrong length doesn't stop a running project.
  check_passphrase(passphrase);
  progress("waiting_for_project");
  const auto turn = co_await manager->turn(id);
  // Read under the turn, when the state can't change any more. A project that runs and may not be
  // stopped is refused later, by settled_directory.
  const bool restarts = running == Running::restarted &&
                        manager->installation()->registry.get(id).state == projects::State::running;
  if (restarts) {
    progress("stopping");
    co_await manager->stop(turn);
  }
  // The failure is kept, not thrown, so that the project starts again first; a catch block
  // couldn't co_await that.
  const auto failure =
      co_await outcome(export_project(turn, manager, std::move(passphrase), std::move(file), progress));
  if (restarts) {
    progress("starting");
    co_await outcome(manager->start(turn));  // the project itself says why it doesn't start
  }
  if (failure) throw *failure;
}

Task<> export_project(const Manager::Turn& turn, std::shared_ptr<Manager> manager, std::string passphrase,
                      Fd file, Progress progress) {
  const projects::Project project = manager->installation()->registry.get(turn.project());
  const fs::path directory = settled_directory(*manager, project);
  // Lives to the end of the coroutine, and the lock with it, so no runtime can take the database
  // while it is packed.
  const Fd lock = files::private_file(directory / "postgres.lock");
  if (!files::try_lock(lock)) throw Error("A runtime still owns this database");
  const auto secrets = co_await blocking([&] {
    // Under the lock and before encode, so that the backup holds the directory as this leaves it.
    projects::recover_database(directory);
    return manager->installation()->secrets->get(project.credential_ref);
  });
  const Manifest manifest{.app = std::string(version),
                          .runtime = std::string(desktop::runtime_build_tag),
                          .created_at = unix_seconds(),
                          .project = project,
                          .secrets = secrets};
  progress("encrypting");
  // Asked for here, because the code inside blocking runs on a thread of the pool.
  const Stretch stretch = by_clerk(*manager, co_await boost::asio::this_coro::executor);
  co_await blocking([&] {
    encode(directory, manifest, std::move(passphrase), std::move(file), while_open(*manager), stretch);
  });
}

}  // namespace kivo::backups
