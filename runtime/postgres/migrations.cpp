#include "runtime/postgres/migrations.h"

#include <sys/stat.h>
#include <unistd.h>

#include <boost/asio/post.hpp>
#include <cstdio>
#include <optional>
#include <utility>

#include "common/clock.h"
#include "common/error.h"
#include "common/files.h"
#include "runtime/services/say.h"

namespace kivo::postgres {
namespace {

namespace fs = std::filesystem;

fs::path marker(const fs::path& data_dir) { return data_dir / "kivo-wasm-migrated"; }

// "Zazeduvo, Storage and Auth"
std::string list(const std::vector<services::MigrationJob>& jobs) {
  std::string text;
  for (size_t i = 0; i < jobs.size(); ++i)
    text += (i == 0 ? "" : i + 1 < jobs.size() ? ", " : " and ") + jobs[i].label;
  return text;
}

// The file is the database's owner's, as all others there.
void remember(const fs::path& data_dir) {
  files::atomic_write(marker(data_dir), "");
  struct stat owner;
  if (stat(data_dir.c_str(), &owner) < 0 || chown(marker(data_dir).c_str(), owner.st_uid, owner.st_gid) < 0)
    throw Error::system(data_dir.string());
}

}  // namespace

bool migrated(const fs::path& data_dir) { return fs::is_regular_file(marker(data_dir)); }

struct Migrations::Run {
  std::vector<services::MigrationJob> jobs;
  fs::path data_dir;
  std::optional<services::Hold> database;
  std::function<void(std::string)> done;
  AwakeClock::time_point begin = AwakeClock::now();

  std::vector<std::unique_ptr<services::GuestRun>> guests;
  std::vector<std::string> failures;  // of each job, "" for none
  size_t running = 0;

  void ended(size_t job, const services::End& end) {
    if (!end.failure.empty() || end.code != 0)
      failures[job] = jobs[job].label + "'s migrations " + end.text();
    if (--running == 0) finish();
  }

  void finish() {
    std::string failure;
    for (const std::string& each : failures)
      if (failure.empty()) failure = each;
    if (failure.empty()) succeed();
    database.reset();
    std::exchange(done, {})(failure);
  }

  void succeed() {
    try {
      remember(data_dir);
    } catch (const Error& error) {
      services::say("cannot record the migrations in " + data_dir.string() + ": " + error.what());
    }
    char seconds[40];
    snprintf(seconds, sizeof seconds, "%.2f",
             std::chrono::duration<double>(AwakeClock::now() - begin).count());
    services::say(list(jobs) + " migrated in " + seconds + " s");
  }
};

Migrations::Migrations(Executor loop, std::vector<services::MigrationJob> jobs, fs::path data_dir,
                       services::Hold database, std::function<void(std::string)> done)
    : run_(new Run{.jobs = std::move(jobs),
                   .data_dir = std::move(data_dir),
                   .database = std::move(database),
                   .done = std::move(done)}) {
  Run& run = *run_;
  run.failures.resize(run.jobs.size());
  for (size_t i = 0; i < run.jobs.size(); ++i) try {
      run.guests.push_back(run.jobs[i].launch([&run, i](const services::End& end) { run.ended(i, end); }));
      ++run.running;
    } catch (const Error& error) {
      run.failures[i] = run.jobs[i].label + "'s migrations failed: " + error.what();
    }
  if (run.running > 0) return;
  boost::asio::post(loop, [weak = std::weak_ptr(run_)] {
    if (auto run = weak.lock()) run->finish();
  });
}

Migrations::~Migrations() = default;

}  // namespace kivo::postgres
