#include "core/projects/replacement.h"

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/beneath.h"
#include "common/error.h"
#include "common/files.h"

namespace kivo::projects {
namespace fs = std::filesystem;
namespace {

// What lies in a project's folder while its database changes.
struct Places {
  fs::path directory,
      database = directory / "postgres", before = directory / "postgres-before-replacement",
      marker = directory / "database-replacement.pending";  // as long as `before` may have to come back
};

void swap(const Places& target, const fs::path& next) {
  files::atomic_write(target.marker, "1");
  fs::rename(target.database, target.before);
  try {
    fs::rename(next, target.database);
    files::flush_directory(target.directory);
  } catch (...) {
    recover_database(target.directory);
    throw;
  }
}

void finish(const Places& target) {
  fs::remove(target.marker);
  files::flush_directory(target.directory);
  try {
    beneath::remove(target.before);
  } catch (const Error&) {  // what can't go now goes at the next start
  }
}

bool is_settled(State state) { return state == State::running || state == State::stopped; }

// The new database knows another password: the start sets the project's own.
Task<> try_database(const std::shared_ptr<Manager>& manager, const Manager::Turn& target,
                    const Manager::Turn& source) {
  co_await manager->stop(target);
  co_await manager->stop(source);
  co_await blocking([&] {
    const Places places{manager->installation()->registry.project_directory(target.project())};
    const fs::path next = manager->installation()->registry.project_directory(source.project()) / "postgres";
    recover_database(places.directory);
    if (!fs::is_directory(next)) throw Error("Invalid database replacement state");
    swap(places, next);
  });
  co_await manager->start(target, Manager::Purpose::database_trial);
}

}  // namespace

void recover_database(const fs::path& directory) {
  const Places places{directory};
  if (fs::exists(places.marker)) {
    if (fs::exists(places.before)) {
      beneath::remove(places.database);
      fs::rename(places.before, places.database);
      files::flush_directory(directory);
    }
    fs::remove(places.marker);
  } else if (fs::is_directory(places.before)) {
    beneath::remove(places.before);
  }
}

Task<> replace_database(std::shared_ptr<Manager> manager, std::string target, std::string source) {
  if (target == source) throw Error("Cannot replace a database with itself");
  const auto [turn, source_turn] = co_await manager->turns(target, source);
  const State before = manager->installation()->registry.get(target).state;
  if (!is_settled(before) || !is_settled(manager->installation()->registry.get(source).state))
    throw Error("Projects must be stable before database replacement");
  const Places places{manager->installation()->registry.project_directory(target)};
  if (const auto failure = co_await outcome(try_database(manager, turn, source_turn))) {
    co_await outcome(manager->stop(turn));
    co_await blocking([&] { recover_database(places.directory); });
    if (before == State::running)
      if (const auto worse = co_await outcome(manager->start(turn)))
        within("Could not restart the original database after replacement failed", [&] { throw *worse; });
    within("Database replacement failed; previous database restored", [&] { throw *failure; });
  }
  co_await blocking([&] { finish(places); });
  if (before == State::stopped) co_await manager->stop(turn);
}

}  // namespace kivo::projects
