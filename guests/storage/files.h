// The contents of objects: files below /data, each with a random name, its version. Several runs may share
// the place, so none touches what another could be writing.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "guests/lib/crypto.h"
#include "guests/lib/task.h"

namespace kivo::guests::storage {

bool prepare_files();  // and removes what was begun long ago and never came to its end

// A file that is written from its beginning. It is gone with this, unless it is kept.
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
  static bool add(const std::string& id, std::string_view bytes);
  static bool keep(const std::string& id);  // as the version of that name
  static void remove(const std::string& id);
};

struct OpenFile {
  int descriptor = -1;
  std::int64_t size = 0;
  explicit OpenFile(const std::string& version);
  OpenFile(const OpenFile&) = delete;
  ~OpenFile();
  explicit operator bool() const { return descriptor >= 0; }

  // The bytes from there on, as many as `space` has room for. They lie in it. None after a failure.
  std::string_view read(std::int64_t at, std::string& space) const;
};

void remove_version(const std::string& version);

}  // namespace kivo::guests::storage
