// The contents of objects: files below /data, each with a random name, its version. Several runs may share
// the place, so none touches what another could be writing.
//
// A file has a mark while it gets its row, and from before it loses it until it is gone, too. So a run that
// is killed on the way leaves no file that nobody knows of: the next one finds the mark, and asks the
// database. Parts of uploads keep theirs. A file that merely has no row is left alone: where somebody has
// deleted the rows, they may come back.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>

#include "guests/lib/crypto.h"
#include "guests/lib/task.h"

namespace kivo::guests::storage {

// Also removes what was begun and never came to its end: long ago, or before `alone_since` (in milliseconds),
// when no other run was there. `database` names the one that has the rows, where others may share the place,
// and know nothing of them. It's "" where none can.
bool prepare_files(std::int64_t alone_since, const std::string& database);

// Versions of which only the database knows whether they had a row when their run was killed.
std::set<std::string> undecided_versions();
void decide_version(const std::string& version, bool has_row, bool goes_on_growing);

// Marks a version for the next run, until this one knows better.
void doubt_version(const std::string& version);
void trust_version(const std::string& version);
void remove_version(const std::string& version);

// A file that is written from its beginning. It is gone with this, unless it is kept: then the version stays,
// and is in doubt.
class NewFile {
 public:
  explicit NewFile(bool summed = true);
  NewFile(const NewFile&) = delete;
  ~NewFile();

  bool write(std::string_view bytes);  // false when the disk refuses
  bool keep();                         // from now on it lasts: also a loss of power

  std::int64_t size() const { return size_; }
  std::string md5() { return to_hex(hash_->end()); }  // once, and only of a file that is summed
  const std::string version = random_name();

 private:
  int file_;
  std::int64_t size_ = 0, unsaved_ = 0;
  bool kept_ = false;
  std::optional<Hash> hash_;
};

// S3's clients take a tag without a dash for the file's MD5 sum.
inline std::string tag_without_sum(const std::string& version) { return version + "-1"; }

// A file that grows over several requests, and becomes a version when it is whole.
struct Growing {
  static std::int64_t size(const std::string& id);  // -1 if there is none
  static bool begin(const std::string& id);
  static bool cut(const std::string& id, std::int64_t size);
  static bool add(const std::string& id, std::string_view bytes);
  static bool save(const std::string& id);    // what has come lasts from now on
  static bool keep(const std::string& id);    // as the version of that name, which is in doubt
  static void go_on(const std::string& id);   // as it did, where the database doesn't take the version
  static void remove(const std::string& id);  // the version stays
};

struct OpenFile {
  int descriptor = -1;
  std::int64_t size = 0;
  explicit OpenFile(const std::string& version);
  OpenFile(const OpenFile&) = delete;
  ~OpenFile();
  explicit operator bool() const { return descriptor >= 0; }

  // The bytes from there to the end, or as many as `space` has room for. They lie in it. None after a
  // failure.
  std::string_view read(std::int64_t at, std::int64_t end, std::string& space) const;
};

}  // namespace kivo::guests::storage
