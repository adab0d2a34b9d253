#include "api/admin/transfers.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

#include "common/async/signal.h"
#include "common/clock.h"
#include "common/failures.h"
#include "common/ids.h"

namespace kivo::admin {

using namespace std::chrono_literals;

constexpr std::size_t most_kept = 4;
constexpr std::uint64_t lifetime = 3600;  // seconds

TransferFile::TransferFile(const std::filesystem::path& folder) {
  std::string name = folder / ".tmpXXXXXX";
  file_ = Fd(::mkostemp(name.data(), O_CLOEXEC));
  if (!file_) throw Error::system("cannot make a file for the backup");
  path_ = name;
}

TransferFile::~TransferFile() {
  std::error_code ignored;
  std::filesystem::remove(path_, ignored);
}

Fd TransferFile::open() const {
  Fd again(::open(path_.c_str(), O_RDWR | O_NOFOLLOW | O_CLOEXEC));
  struct stat mine, found;
  if (!again || ::fstat(file_.get(), &mine) || ::fstat(again.get(), &found) || mine.st_ino != found.st_ino ||
      mine.st_dev != found.st_dev)
    throw Error("The backup's file is gone: " + path_.string());
  return again;
}

Transfers::Transfers(std::filesystem::path folder, Executor where) : folder_(std::move(folder)) {
  tasks_.start(where, "removing old backups", sweep());
}

Task<> Transfers::sweep() {
  while (true) {
    co_await sleep_for(1min);
    const Lock guard(mutex_);
    prune();
  }
}

void Transfers::prune() {
  std::erase_if(entries_, [now = unix_seconds()](const auto& entry) { return entry.second.end <= now; });
}

bool Transfers::has_room() {
  if (entries_.size() < most_kept) return true;
  const auto done =
      std::ranges::find_if(entries_, [](const auto& entry) { return entry.second.file->gives_way.load(); });
  if (done == entries_.end()) return false;
  entries_.erase(done);
  return true;
}

Permits::Permit Transfers::begin(const std::string& project) {
  const Lock guard(mutex_);
  prune();
  if (!has_room()) throw named_error("transfers_waiting", "; temporary files expire after one hour");
  Permits::Permit permit = writing_.try_take(project);
  if (!permit) throw named_error("transfers_active");
  return permit;
}

std::string Transfers::keep(std::shared_ptr<TransferFile> file, Kind kind) {
  const Lock guard(mutex_);
  has_room();  // where one can give way; what was begun is kept in any case
  std::string id = new_uuid();
  entries_[id] = {std::move(file), unix_seconds() + lifetime, kind};
  return id;
}

std::shared_ptr<TransferFile> Transfers::find_download(const std::string& id) {
  const Lock guard(mutex_);
  prune();
  const auto found = entries_.find(id);
  return found == entries_.end() || found->second.kind != Kind::download ? nullptr : found->second.file;
}

std::shared_ptr<TransferFile> Transfers::take_upload(const std::string& id) {
  const Lock guard(mutex_);
  prune();
  const auto found = entries_.find(id);
  if (found == entries_.end()) throw named_error("upload_gone");
  if (found->second.kind != Kind::upload) throw Error("An uploaded backup is required");
  auto file = std::move(found->second.file);
  entries_.erase(found);
  return file;
}

void Transfers::give_back(const std::string& id, std::shared_ptr<TransferFile> upload) {
  const Lock guard(mutex_);
  if (!has_room()) return;
  upload->gives_way = true;
  entries_[id] = {std::move(upload), unix_seconds() + lifetime, Kind::upload};
}

}  // namespace kivo::admin
