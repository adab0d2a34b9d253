/*
 * Runs migration jobs side by side and keeps the digests of those that succeeded in a marker file,
 * by which missing_migrations leaves them out later. Each guest reports its end with its job's
 * index, and the last one to end leads to finish, which records, lets go of the database and then
 * calls done. The state is in Run, to which the guests' callbacks hold a plain reference, so none
 * may report once Run is gone.
 */
#include "runtime/postgres/migrations.h"

#include <boost/asio/post.hpp>
#include <cstdio>
#include <optional>
#include <utility>

#include "common/beneath.h"
#include "common/clock.h"
#include "common/error.h"
#include "runtime/services/say.h"

namespace kivo::postgres {
namespace {

namespace fs = std::filesystem;

// A new database empties it (provision.sql).
constexpr const char* marker = "kivo-wasm-migrated";

// "Zazeduvo, Storage and Auth"
std::string list(const std::vector<services::MigrationJob>& jobs) {
  std::string text;
  for (size_t i = 0; i < jobs.size(); ++i)
    text += (i == 0 ? "" : i + 1 < jobs.size() ? ", " : " and ") + jobs[i].label;
  return text;
}

// The digests of the guests whose migrations were done, one in each line and the latest first. What isn't
// such a file, is replaced after they were done once more.
std::string done_before(const fs::path& data_dir) try {
  return beneath::read(data_dir, marker, 100'000).value_or("");
} catch (const Error&) {
  return "";
}

// The line breaks make only whole lines match: "ab" isn't found in "abc\n", nor in a last line
// "ab" that lacks its line break.
bool names(const std::string& digests, const std::string& digest) {
  return ("\n" + digests).find("\n" + digest + "\n") != digests.npos;
}

}  // namespace

std::vector<services::MigrationJob> missing_migrations(std::vector<services::MigrationJob> jobs,
                                                       const fs::path& data_dir) {
  const std::string digests = done_before(data_dir);
  std::erase_if(jobs, [&](const services::MigrationJob& job) { return names(digests, job.digest); });
  return jobs;
}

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
    // Recorded before done is called, so that missing_migrations already leaves out what succeeded
    // if done asks it.
    if (!data_dir.empty()) record();
    if (failure.empty()) tell();
    database.reset();
    // The callback may destroy Migrations, and Run with it. So it is moved into a temporary that
    // lasts through the call, and no member is touched afterwards.
    std::exchange(done, {})(failure);
  }

  void record() try {
    std::string digests = done_before(data_dir);
    for (size_t i = 0; i < jobs.size(); ++i)
      if (failures[i].empty()) digests.insert(0, jobs[i].digest + "\n");
    // The cut drops the oldest digests. One that is cut in two has lost its line break, so names
    // doesn't find it and its job runs again.
    beneath::replace(data_dir, marker, digests.substr(0, 10'000));
  } catch (const std::exception& error) {
    services::say("cannot record the migrations in " + data_dir.string() + ": " + error.what());
  }

  void tell() const {
    char seconds[40];
    snprintf(seconds, sizeof seconds, "%.2f",
             std::chrono::duration<double>(AwakeClock::now() - begin).count());
    services::say(list(jobs) + " migrated in " + seconds + " s");
  }
};

Migrations::Migrations(Executor loop, std::vector<services::MigrationJob> jobs, fs::path data_dir,
                       std::optional<services::Hold> database, std::function<void(std::string)> done)
    : run_(new Run{.jobs = std::move(jobs),
                   .data_dir = std::move(data_dir),
                   .database = std::move(database),
                   .done = std::move(done)}) {
  Run& run = *run_;
  run.failures.resize(run.jobs.size());
  // A job that can't be launched fails alone and the others go on. The count goes up after launch
  // has returned, so a guest must not report its end from within launch.
  for (size_t i = 0; i < run.jobs.size(); ++i) try {
      run.guests.push_back(run.jobs[i].launch([&run, i](const services::End& end) { run.ended(i, end); }));
      ++run.running;
    } catch (const Error& error) {
      run.failures[i] = run.jobs[i].label + "'s migrations failed: " + error.what();
    }
  // Without a running guest, as with an empty list of jobs, no callback would lead to finish. It
  // is posted because done may destroy the Migrations that is still being constructed here.
  if (run.running > 0) return;
  boost::asio::post(loop, [weak = std::weak_ptr(run_)] {
    if (auto run = weak.lock()) run->finish();
  });
}

Migrations::~Migrations() = default;

}  // namespace kivo::postgres
