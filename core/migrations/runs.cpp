/*
 * Keeps the report of each migration as run.json in a folder of its own under the data directory,
 * and tells from its state whether a run can go on. An id is validated before it becomes part of a
 * path. Listing and removing both go through read_run(), so they see a missing or damaged report
 * the same way.
 */
#include "core/migrations/runs.h"

#include <algorithm>

#include "common/error.h"
#include "common/files.h"
#include "common/print.h"
#include "core/records/rules.h"

namespace kivo::migrations {
namespace fs = std::filesystem;
namespace {

fs::path folder(Manager& manager) {
  return manager.registry().data_directory() / "administration" / "migrations";
}

fs::path folder(Manager& manager, const std::string& id) {
  records::validate_id(id);
  return folder(manager) / id;
}

}  // namespace

bool Run::can_resume() const {
  // A step that was begun must also be done: database_started without database_done rules resuming
  // out. An open upload_intent doesn't, as copy_files() can look whether that file arrived.
  const bool stopped = status == "interrupted" || status == "cancelled" || status == "failed";
  return stopped && !bucket_intent && !function_intent && (!database_started || database_done) &&
         (!settings_started || settings_done) && (!function_secrets_started || function_secrets_done);
}

Json view(const Run& run) {
  Json view = record::to_json(run);
  // Worked out for each view; save_run() doesn't store it.
  view["canResume"] = run.can_resume();
  return view;
}

void save_run(Manager& manager, const Run& run) {
  const fs::path directory = folder(manager, run.id);
  files::private_dir(directory);
  files::atomic_write(directory / "run.json", record::to_text(run));
}

Run read_run(Manager& manager, const std::string& id) {
  std::optional<std::string> text;
  try {
    text = files::read_if_present(folder(manager, id) / "run.json", 16 << 20);
  } catch (const Error& error) {
    if (error.code() == "file_too_large") throw Error("Migration report exceeds limit");
    throw;
  }
  if (!text) throw Error("Migration not found");
  return within("The migration report " + id + " is damaged", [&] { return record::from_text<Run>(*text); });
}

std::vector<Run> list_runs(Manager& manager, const std::string& project) {
  std::vector<Run> runs;
  if (!fs::exists(folder(manager))) return runs;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder(manager))) {
    if (!fs::is_regular_file(entry.path() / "run.json")) continue;
    try {
      Run run = read_run(manager, entry.path().filename());
      if (project.empty() || run.plan.source_id == project) runs.push_back(std::move(run));
    } catch (const Error& error) {  // the others can still be seen
      print_line(error.what());
    }
    // Counts only the runs kept by the filter: 1000 are listed, and one more makes the whole call
    // throw, as this stands outside the try.
    if (runs.size() > 1000) throw Error("Migration history exceeds limit; remove old reports");
  }
  std::ranges::sort(runs, std::greater(), &Run::created_at);
  return runs;
}

void remove_run(Manager& manager, const std::string& id) {
  const Run run = read_run(manager, id);
  if (run.status == "running") throw Error("Cancel and wait for the migration before removing its capture");
  // The folder goes last. Its report names the second passphrase, so if a removal here throws, the
  // report is still there for another attempt.
  manager.secrets().remove_migration_passphrase(id);
  if (run.replacement_settings_ref)
    manager.secrets().remove_migration_passphrase(*run.replacement_settings_ref);
  fs::remove_all(folder(manager, id));
}

}  // namespace kivo::migrations
