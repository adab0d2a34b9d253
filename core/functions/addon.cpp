/*
 * Looks after the installed runtime in one folder of the data directory: it takes up what an
 * interrupted operation left, reports the state, and lets others use or remove the runtime. Users
 * hold lease.lock shared through lease(), while removal needs it exclusively through exclusive(),
 * so the two keep each other out across processes. Within the process, mutex_ guards the last
 * operation and the note of damage. Whether the runtime is there is read from the disk each time,
 * and damaged_ overrules that for the one installation it was noted for.
 */
#include "core/functions/addon.h"

#include <sys/stat.h>

#include "common/failures.h"
#include "common/files.h"
#include "common/print.h"

namespace kivo::functions {
namespace fs = std::filesystem;
namespace {

constexpr size_t largest_record = 16'384;
constexpr const char *record_name = "operation.json", *lock_name = "lease.lock";

std::optional<ArchiveDescription> read_description(const fs::path& path) {
  const auto text = path.empty() ? std::nullopt : files::read_if_present(path, largest_record);
  if (!text) return std::nullopt;
  return within("The description of the Edge Functions runtime can't be read",
                [&] { return record::from_text<ArchiveDescription>(*text); });
}

Json read_record(const fs::path& path) {
  // symlink_status doesn't follow links, so a link in the record's place counts as no record, like
  // a missing file.
  if (!fs::is_regular_file(fs::symlink_status(path))) return Json::object();
  try {
    Json record = json::parse(files::read(path, largest_record));
    if (record.is_object()) return record;
  } catch (const Error&) {  // as below
  }
  // Reached when reading fails with an Error and also when the JSON is no object, so callers get
  // an object in any case.
  return {{"state", "failed"}, {"error", "Addon operation record is damaged; retry installation"}};
}

// "deno-0123456789abcdef"
bool is_artifact(const std::string& name) {
  // "deno-" and 16 hex digits make 21 characters. prune() deletes folders by this test, so a
  // looser one would cost other things in the store.
  return name.size() == 21 && name.starts_with("deno-") &&
         name.find_first_not_of("0123456789abcdefABCDEF", 5) == name.npos;
}

}  // namespace

bool can_run(const Json& capabilities) {
  // A missing member gives null, which equals neither true nor 1, so incomplete capabilities mean
  // no.
  return capabilities.is_object() && capabilities.value("compute", Json()) == true &&
         capabilities.value("addon_protocol", Json()) == 1;
}

Addon::Addon(Options options)
    : options_(std::move(options)),
      store_(options_.data_directory / "addons" / "edge-functions"),
      archive_(read_description(options_.description)) {
  try {
    files::private_dir(store_);
    operation_ = read_record(store_ / record_name);
    const Fd lock = files::private_file(store_ / lock_name);
    // A lock that can't be had means that somebody uses or changes the runtime. recover() would
    // delete the files of a running installation, so it is skipped then.
    if (files::try_lock(lock)) recover();
  } catch (const std::exception& error) {  // on a full disk, say: projects run all the same
    print_line("The Edge Functions runtime can't be looked after: " + std::string(error.what()));
  }
  // Without an archive, artifact() is "" and folder() is the store itself, hence the test of
  // archive_ first. Damage is noted here and not thrown, so that construction goes on.
  if (archive_ && fs::exists(folder())) try {
      verify_unpacked(folder());
    } catch (const std::exception&) {
      damaged_ = mark();
    }
}

Addon::~Addon() = default;

void Addon::recover() {
  const Json state = operation_.value("state", Json());
  // With the exclusive lock in hand nobody can be installing, so such a state was left by an
  // operation that ended early.
  if (state == "downloading" || state == "verifying") {
    operation_["state"] = "failed";
    operation_["error"] = "Installation interrupted; retry to resume with a fresh download";
    files::atomic_write(store_ / record_name, json::to_text(operation_));
  }
  // Collected first, because removing and renaming entries while the directory is being walked may
  // upset the walk.
  std::vector<fs::path> left;
  for (const auto& entry : fs::directory_iterator(store_)) {
    const std::string name = entry.path().filename();
    if (name.starts_with(".retired-") || name.starts_with(".install-") || name.starts_with(".probe-") ||
        name == part_name || name.ends_with(".tmp"))
      left.push_back(entry.path());
  }
  for (const fs::path& path : left) {
    // One that was taken out of use before the next one had its place.
    if (path.filename().string().starts_with(".retired-") && archive_ && !fs::exists(folder())) try {
        // Checked before it gets the place back. If the check or the renaming throws, control
        // falls through to remove_all below. Once one is back, folder() exists and further retired
        // ones are deleted.
        verify_unpacked(path);
        fs::rename(path, folder());
        continue;
      } catch (const std::exception&) {  // it goes
      }
    fs::remove_all(path);
  }
}

// Another installation has another one, whichever process made it.
std::string Addon::mark() const {
  // Zeroed, so that a file that can't be looked at gives the steady mark "0:0:0".
  struct stat status = {};
  ::stat((folder() / "verified.sha256").c_str(), &status);
  return std::to_string(status.st_ino) + ":" + std::to_string(status.st_ctim.tv_sec) + ":" +
         std::to_string(status.st_ctim.tv_nsec);
}

bool Addon::ready() const {
  // This comes before the lock, as it reads the disk and needs nothing that mutex_ guards.
  if (!archive_ || !is_unpacked(folder(), *archive_)) return false;
  Lock lock(mutex_);
  // Damage counts for the installation with the same mark. After a new one the marks differ, and
  // this gives true though damaged_ is still set.
  return !damaged_ || *damaged_ != mark();
}

std::shared_ptr<void> Addon::lease() {
  // The lock is taken before the checks, so the runtime can't be removed between being found whole
  // and being used. The result owns the descriptor and thereby the lock.
  auto lock = std::make_shared<Fd>(files::private_file(store_ / lock_name));
  if (!files::try_lock(*lock, files::Lock::shared)) throw Error("Addon is being installed or removed");
  if (!ready()) throw named_error("addon_required", ": install the Edge Functions runtime");
  try {
    verify_unpacked(folder());
  } catch (const std::exception&) {
    {
      Lock guard(mutex_);
      // From here on ready() says no without reading all the files again.
      damaged_ = mark();
    }
    throw Error::because(sentence_of("addon_damaged") + "; reinstall the addon", "addon_damaged");
  }
  return lock;
}

Fd Addon::exclusive() const {
  Fd lock = files::private_file(store_ / lock_name);
  // Doesn't wait: a single lease, in whichever process, makes this throw. The caller must keep the
  // result for as long as it changes things.
  if (!files::try_lock(lock))
    throw Error("Stop projects using Edge Functions before changing the runtime", "addon_in_use");
  return lock;
}

Json Addon::status(bool supported) const {
  // ready() locks mutex_ itself, so it is asked before the lock is taken here.
  const bool installed = ready();
  Lock lock(mutex_);
  // The order below decides: an installed runtime is "ready" even if the last operation is
  // recorded as "failed", and a damaged one in its place is "incompatible" before it is "failed".
  std::string state = "not_installed";
  const Json recorded = operation_.value("state", Json());
  if (installing_)  // until others can use it, or try again
    state = recorded == "downloading" ? "downloading" : "verifying";
  else if (installed)
    state = "ready";
  else if (damaged_ && fs::exists(folder()))
    state = "incompatible";
  else if (recorded == "failed")
    state = "failed";
  Json status = {{"artifactId", artifact()},
                 {"downloadBytes", archive_ ? archive_->size : 0},
                 {"downloadUrl", archive_ ? archive_->source : ""},
                 {"engineSupported", supported},
                 {"installed", installed},
                 {"operation", operation_},
                 {"ready", supported && installed},
                 {"state", state},
                 {"manifest", nullptr}};
  if (archive_)
    status["manifest"] = {{"format", 1},
                          {"artifactId", artifact()},
                          {"runtime", "deno"},
                          {"runtimeVersion", archive_->version},
                          {"processor", archive_->processor},
                          {"filesystemFormat", 3},
                          {"addonProtocol", 1},
                          {"sha256", archive_->sha256},
                          {"downloadBytes", archive_->size},
                          {"maxExpandedBytes", most_expanded},
                          {"maxEntries", most_entries}};
  return status;
}

void Addon::progress(const std::string& id, const std::string& state, std::uint64_t received,
                     const std::optional<std::string>& error) {
  const Json record = {{"id", id},
                       {"state", state},
                       {"receivedBytes", received},
                       {"totalBytes", archive_ ? archive_->size : 0},
                       {"error", error ? Json(*error) : Json()}};
  // Written to the disk first: if that throws, operation_ keeps the state before, and the pages
  // don't show one that a restart would lose.
  files::atomic_write(store_ / record_name, json::to_text(record));
  Lock lock(mutex_);
  operation_ = record;
}

void Addon::remove() {
  const Fd lock = exclusive();
  // Without an archive, folder() is the whole store, with the lock file and the record in it.
  if (archive_) fs::remove_all(folder());
  prune();
  progress("", "not_installed", 0);
  // Taken after progress(), which locks mutex_ itself.
  Lock guard(mutex_);
  damaged_.reset();
}

void Addon::prune() {
  std::vector<fs::path> others;
  for (const auto& entry : fs::directory_iterator(store_))
    if (entry.is_directory() && !entry.is_symlink() && is_artifact(entry.path().filename()) &&
        entry.path().filename() != artifact())
      others.push_back(entry.path());
  for (const fs::path& other : others) fs::remove_all(other);
}

}  // namespace kivo::functions
