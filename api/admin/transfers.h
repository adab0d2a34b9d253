// Backups on their way: uploaded and not yet restored, or exported and not yet downloaded. They stay for an
// hour; one that was downloaded, or couldn't be restored, makes room for others before.
#pragma once

#include <atomic>
#include <filesystem>
#include <map>
#include <memory>
#include <string>

#include "common/async/loops.h"
#include "common/async/permits.h"
#include "common/fd.h"
#include "common/mutex.h"

namespace kivo::admin {

// A file that is gone with its owner.
class TransferFile {
 public:
  explicit TransferFile(const std::filesystem::path& folder);
  TransferFile(const TransferFile&) = delete;
  ~TransferFile();

  Fd open() const;  // from its beginning, and independent of others who do

  std::atomic<bool> gives_way = false;  // was downloaded, or tried in vain

 private:
  std::filesystem::path path_;
  Fd file_;
};

class Transfers {
 public:
  // Sweeps on `where`.
  Transfers(std::filesystem::path folder, Executor where);

  // Whoever writes one holds a permit meanwhile. Throws when there are too many. One of a project, or one
  // that is uploaded, doesn't wait for others: a project may take its time to stop.
  Permits::Permit begin(const std::string& project = "upload");
  std::shared_ptr<TransferFile> make_file() const { return std::make_shared<TransferFile>(folder_); }

  enum class Kind { upload, download };
  std::string keep(std::shared_ptr<TransferFile> file, Kind kind);  // gives its identifier

  std::shared_ptr<TransferFile> find_download(const std::string& id);

  // Only one restores it at a time. Throws if there is none.
  std::shared_ptr<TransferFile> take_upload(const std::string& id);
  void give_back(const std::string& id, std::shared_ptr<TransferFile> upload);  // for another try

 private:
  struct Entry {
    std::shared_ptr<TransferFile> file;
    std::uint64_t end;
    Kind kind;
  };
  void prune() REQUIRES(mutex_);
  bool has_room() REQUIRES(mutex_);
  Task<> sweep();

  const std::filesystem::path folder_;
  Mutex mutex_;
  std::map<std::string, Entry> entries_ GUARDED_BY(mutex_);
  Permits writing_{2, 2, 1};
  Tasks tasks_;
};

}  // namespace kivo::admin
