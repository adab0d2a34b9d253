/*
 * Gives a piece of work a project manager of its own, in a new folder with its own state and
 * vault, and clears both away afterwards. with_worker() makes the folder, opens the manager,
 * awaits the work, shuts the manager down and removes the folder, in this order. Folders that a
 * killed application has left are told from those in use by their locks. find_leftovers() only
 * lists them, and remove_leftovers() then deletes them on the blocking pool.
 */
#include "core/moves/run/worker.h"

#include <stdlib.h>

#include "common/async/abortable.h"
#include "common/async/outcome.h"
#include "common/beneath.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/print.h"

namespace kivo::moves {
namespace fs = std::filesystem;
namespace {

using projects::Manager;

fs::path workers(Manager& manager) { return manager.installation()->administration() / "migration-workers"; }

fs::path make_folder(Manager& manager) {
  files::private_dir(workers(manager));
  // mkdtemp() writes over the six X in place, so it needs a string of our own. find_leftovers()
  // knows these folders by the same prefix.
  std::string name = workers(manager) / "worker-XXXXXX";
  if (!::mkdtemp(name.data())) throw Error::system("cannot make a folder for a move");
  return name;
}

// A lock that can't be taken shows that somebody still holds it. One is enough, be it the
// application's or a project's; a folder without lock files counts as dead.
bool is_alive(const fs::path& worker) {
  std::vector<fs::path> locks = {worker / "state" / "locks" / "application.lock"};
  if (fs::exists(worker / "state" / "projects"))
    for (const fs::directory_entry& project : fs::directory_iterator(worker / "state" / "projects"))
      locks.push_back(project.path() / "postgres.lock");
  for (const fs::path& path : locks)
    if (fs::exists(path) && !files::try_lock(files::private_file(path))) return true;
  return false;
}

}  // namespace

Task<> with_worker(Loops& loops, Manager& manager,
                   std::function<Task<>(std::shared_ptr<Manager> worker)> work) {
  const fs::path folder = co_await blocking([&] { return make_folder(manager); });
  std::shared_ptr<Manager> worker;
  std::optional<Error> failure;
  try {
    files::atomic_write(folder / "vault.key", crypto::random_bytes(32));
    worker = co_await Manager::open(loops, {folder / "state", manager.installation()->runtime.path,
                                            secrets::open_vault(folder / "vault", folder / "vault.key"), 0});
  } catch (const std::exception&) {
    // Kept instead of thrown, as a catch block can't await and the folder has yet to be removed.
    failure = Error::current();
  }
  if (worker) {
    failure = co_await outcome(work(worker));
    const auto trouble = co_await outcome(worker->shutdown());
    worker.reset();
    // Where both went wrong, the error of the work is the one to tell.
    if (trouble) throw failure ? *failure : *trouble;  // its folder goes at the next start
  }
  co_await blocking([&] {
    try {
      beneath::remove(folder);
    } catch (const Error&) {  // what can't go now goes at the next start, and says nothing about the work
    }
  });
  if (failure) throw *failure;
}

Leftovers find_leftovers(Manager& manager) {
  Leftovers leftovers;
  if (!fs::is_directory(workers(manager))) return leftovers;
  for (const fs::directory_entry& entry : fs::directory_iterator(workers(manager))) {
    try {
      const bool is_worker = entry.path().filename().string().starts_with("worker-");
      if (is_worker && !entry.is_symlink() && entry.is_directory() && !is_alive(entry.path()))
        leftovers.push_back(entry.path());
    } catch (const std::exception& error) {  // the others may go
      print_line("Cannot look at " + entry.path().string() + ": " + error.what());
    }
  }
  return leftovers;
}

Task<> remove_leftovers(std::shared_ptr<Manager> manager, Leftovers leftovers) {
  co_await abortable_blocking([&](const std::atomic<bool>& unwanted) {
    const auto is_wanted = [&] { return !unwanted && !manager->closing(); };
    for (const fs::path& folder : leftovers) {
      try {
        beneath::remove(folder, is_wanted);
      } catch (const Error& error) {  // the others may go
        if (is_wanted()) print_line(error.message());
      }
    }
  });
}

}  // namespace kivo::moves
