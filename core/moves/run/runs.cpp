/*
 * Keeps each move in a folder of its own below "migrations": run.json holds the state and is
 * replaced whole, while two files of lines take receipts and are only added to. Reading bears with
 * damage: list_runs() shows a report it can't read as "damaged", and a receipt that doesn't parse
 * is passed over. recover_runs() turns what was left "running" into "interrupted", after which
 * can_resume() tells whether the move may go on.
 */
#include "core/moves/run/runs.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <fstream>

#include "common/beneath.h"
#include "common/clock.h"
#include "common/crypto.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/print.h"
#include "core/records/rules.h"

namespace kivo::moves {
namespace fs = std::filesystem;
namespace {

constexpr std::size_t largest_record = 16 << 20;
constexpr const char *announced = "announced.jsonl", *arrived = "uploaded.jsonl";

fs::path folder(Installation& installation) { return installation.administration() / "migrations"; }

// The size of what a capture would hold. The project runs meanwhile: files come and go.
std::uint64_t measure(const fs::path& project) {
  std::uint64_t total = 0;
  int count = 0;
  for (const char* part : {"postgres", "storage", "studio"}) {
    if (!fs::exists(project / part)) continue;
    beneath::walk(project / part, [&](const std::string&, const struct stat& about) {
      if (++count > 1'000'000) throw Error("Capture contains too many files");
      if (S_ISLNK(about.st_mode)) throw Error("Capture cannot follow symbolic links");
      if (S_ISREG(about.st_mode)) total += std::uint64_t(about.st_size);
    });
  }
  return total;
}

std::uint64_t time_of(const fs::path& folder) {  // seconds since 1970
  struct stat status = {};
  ::stat(folder.c_str(), &status);
  return std::uint64_t(status.st_mtime);
}

// What can be said of a move in any case.
Run read_somehow(Installation& installation, const std::string& id) {
  try {
    return read_run(installation, id);
  } catch (const Error& error) {
    Run run;
    run.id = id;
    run.status = "damaged";
    run.error = error.message();
    run.created_at = run.updated_at = time_of(run_folder(installation, id));
    run.captured_at = run.created_at;
    return run;
  }
}

// Several threads add to one file.
void add_line(const fs::path& path, const Receipt& receipt) {
  const Fd file = files::private_file(path);
  // Each call has a descriptor of its own; with O_APPEND the system puts every write at the
  // present end, so threads don't overwrite each other's lines.
  if (::fcntl(file.get(), F_SETFL, O_APPEND) < 0) throw Error::system("cannot add to " + path.string());
  files::write(file, "\n" + record::to_text(receipt) + "\n");  // a line that was cut off ends here, too
  files::flush(file);
}

std::vector<Receipt> read_lines(const fs::path& path) {
  std::vector<Receipt> receipts;
  std::ifstream lines(path);
  for (std::string line; std::getline(lines, line);) {
    // add_line() begins with a line break, so a receipt that was cut off spoils only itself: the
    // one written after it stands on its own line and is read.
    try {
      if (!line.empty()) receipts.push_back(record::from_text<Receipt>(line));
    } catch (const Error&) {  // cut off: that file will be looked at again
    }
  }
  return receipts;
}

}  // namespace

fs::path run_folder(Installation& installation, const std::string& id) {
  // Checked before it becomes part of a path, since remove_run() deletes the whole folder.
  records::validate_id(id);
  return folder(installation) / id;
}

std::uint64_t needed_space(Installation& installation, const std::string& project) {
  // A project of 2 GiB needs 3 times 2 GiB and 128 MiB. rehearse_import() takes a third of this
  // for the capture, so a change of the factor has to be followed there.
  return 3 * measure(installation.registry.project_directory(project)) + (128 << 20);
}

std::uint64_t free_space(Installation& installation) {
  return fs::space(installation.registry.data_directory()).available;
}

std::string hash_review(const Run& run) {
  // Status, phase and checklist are left out, so a move can advance without changing the hash; a
  // change to the plan, the auth review, a function or the replacements' reference changes it.
  return crypto::to_hex(crypto::sha256(
      "[" + record::to_text(run.plan) + "," + record::to_text(run.auth_review) + "," +
      record::to_text(run.function_sources) + "," + record::to_text(run.replacement_settings_ref) + "]"));
}

std::string hash_baseline(const Json& settings) {
  return crypto::to_hex(crypto::sha256(json::to_text(settings)));
}

bool Run::can_resume() const {
  // A step that was started but not done may have left the destination half changed. With
  // database_started and no database_done, the answer is no, whatever else is finished.
  const bool stopped = status == "interrupted" || status == "cancelled" || status == "failed";
  return stopped && !bucket_intent && !function_intent && (!database_started || database_done) &&
         (!settings_started || settings_done) && (!function_secrets_started || function_secrets_done);
}

void Run::note_verified(std::string what) {
  if (!std::ranges::count(verified, what)) verified.push_back(std::move(what));
}

Json view(const Run& run) {
  Json view = record::to_json(run);
  // Added to the view alone: it follows from the other fields, and a stored copy could disagree
  // with them.
  view["canResume"] = run.can_resume();
  return view;
}

void save_run(Installation& installation, const Run& run) {
  const fs::path directory = run_folder(installation, run.id);
  const std::string text = record::to_text(run);
  if (text.size() > largest_record) throw Error("Migration report exceeds limit");  // nobody could read it
  files::private_dir(directory);
  // Replaced in one go, so that a reader finds the old report or the new one, not a part.
  files::atomic_write(directory / "run.json", text);
}

Run read_run(Installation& installation, const std::string& id) {
  std::optional<std::string> text;
  try {
    text = files::read_if_present(run_folder(installation, id) / "run.json", largest_record);
  } catch (const Error& error) {
    if (error.code() == "file_too_large") throw Error("Migration report exceeds limit");
    throw;
  }
  if (!text) throw Error("Migration not found");
  return within("The migration report " + id + " is damaged", [&] { return record::from_text<Run>(*text); });
}

std::vector<Run> list_runs(Installation& installation, const std::string& project) {
  std::vector<Run> runs;
  if (!fs::exists(folder(installation))) return runs;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder(installation))) {
    const std::string id = entry.path().filename();
    // symlink_status() doesn't follow links, so a link to a folder is skipped, like names that
    // aren't ids.
    if (!records::is_id(id) || !fs::is_directory(entry.symlink_status())) continue;
    Run run = read_somehow(installation, id);
    // read_somehow() makes a missing report a damaged one, so a run removed during the listing
    // would show up as such.
    if (!fs::exists(entry.path())) continue;  // it was removed just now
    if (project.empty() || run.plan.source_id == project) runs.push_back(std::move(run));
    if (runs.size() > 1000) throw named_error("too_many_moves", "; remove old reports");
  }
  std::ranges::sort(runs, std::greater(), &Run::created_at);
  return runs;
}

void remove_run(Installation& installation, const std::string& id) {
  if (!fs::exists(run_folder(installation, id))) throw Error("Migration not found");
  const Run run = read_somehow(installation, id);
  if (run.status == "running") throw Error("Cancel and wait for the migration before removing its capture");
  if (run.status == "damaged")
    print_line("Credentials given for the move " + id + " may stay in the secret store: " + *run.error);
  // The folder goes last: if removing a secret fails, the report that names it is still there for
  // another try.
  installation.secrets->remove_text(id);
  if (run.replacement_settings_ref) installation.secrets->remove_text(*run.replacement_settings_ref);
  fs::remove_all(run_folder(installation, id));
}

void announce(Installation& installation, const std::string& run, const Receipt& receipt) {
  add_line(run_folder(installation, run) / announced, receipt);
}

std::vector<Receipt> read_announced(Installation& installation, const std::string& run) {
  return read_lines(run_folder(installation, run) / announced);
}

void add_receipt(Installation& installation, const std::string& run, const Receipt& receipt) {
  add_line(run_folder(installation, run) / arrived, receipt);
}

std::vector<Receipt> read_receipts(Installation& installation, const std::string& run) {
  return read_lines(run_folder(installation, run) / arrived);
}

std::size_t count_receipts(Installation& installation, const std::string& run) {
  std::size_t count = 0;
  std::ifstream lines(run_folder(installation, run) / arrived);
  // Counts without parsing. The breaks around each receipt make empty lines, which don't end in
  // '}': two receipts give four lines and the answer 2.
  for (std::string line; std::getline(lines, line);) count += line.ends_with('}');
  return count;
}

// For a time when no move is under way: a live one would lose its stage and be marked as
// interrupted.
void recover_runs(Installation& installation) {
  if (!fs::exists(folder(installation))) return;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder(installation))) {
    try {
      if (entry.is_symlink() || !entry.is_directory()) continue;
      fs::remove_all(entry.path() / "stage");  // a password may lie there, whatever became of the record
      if (!fs::exists(entry.path() / "run.json")) continue;
      Run run = read_run(installation, entry.path().filename());
      if (run.status != "running") continue;
      run.status = "interrupted";
      // The program may have ended after the capture was complete but before the report said so;
      // the time noted is then that of the recovery.
      if (!run.captured_at && fs::exists(entry.path() / "capture.age"))
        run.captured_at = unix_seconds();  // it gets that name when it is whole
      run.error = sentence_of("move_interrupted") +
                  ". Review the saved phase before resuming; the local source may need restarting.";
      run.updated_at = unix_seconds();
      save_run(installation, run);
    } catch (const std::exception& error) {  // the others can still be seen to
      print_line(error.what());
    }
  }
}

}  // namespace kivo::moves
