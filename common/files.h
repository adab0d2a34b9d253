// Files that must survive a crash, and directories that only their owner may enter.
// Everything throws an Error that names the path; number() tells errno.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "common/fd.h"

namespace kivo::files {

// Makes the directory and its missing parents for their owner alone (0700); an existing
// one becomes so. Refuses a symbolic link in its place.
void private_dir(const std::filesystem::path& path);

// Opens for reading and writing; makes a missing file for its owner alone (0600).
// Refuses a symbolic link in its place.
Fd private_file(const std::filesystem::path& path);

// Replaces the file, which only its owner may then read and write. A reader sees the old
// content or the new one, never a mixture, and what is new is on the disk when this returns.
void atomic_write(const std::filesystem::path& path, std::string_view content);

// Keeps what can't be read as NAME.damaged, where it is in nobody's way, and returns that name.
std::string set_aside(const std::filesystem::path& path);

// The same for content that comes in pieces: write to file(), then commit(). Without
// commit() the old file stays as it was.
class Replacement {
 public:
  explicit Replacement(std::filesystem::path path);
  ~Replacement();
  Replacement(const Replacement&) = delete;

  const Fd& file() const { return file_; }
  void commit();

 private:
  std::filesystem::path path_, draft_;
  Fd file_;
};

// The whole file; more than `limit` bytes are an error (file_too_large).
std::string read(const std::filesystem::path& path, size_t limit);

// The same, but nothing where no file is. Any other failure is an error.
std::optional<std::string> read_if_present(const std::filesystem::path& path, size_t limit);

// The whole file without a copy of it, for one that is only ever replaced as a whole: then the content stays
// as it is for as long as `owner` lives.
struct Mapping {
  std::string_view content;
  std::shared_ptr<const void> owner;
};
Mapping map(const std::filesystem::path& path);

// All of the bytes, through pipes and sockets too.
void write(const Fd& file, std::string_view bytes);

// All that comes up to the end; more than `limit` bytes are an error (file_too_large).
std::string read(const Fd& file, size_t limit);

// Returns when the file's content, or the directory's entries, are on the disk itself.
void flush(const Fd& file);
void flush_directory(const std::filesystem::path& path);

// A lock on a whole file, against other processes and other openers in this one alike. It
// belongs to the opened file and ends when that is closed: also by a child that got it.
//
//   Fd file = files::private_file(directory / "postgres.lock");
//   if (!files::try_lock(file)) throw Error("The database is in use");
enum class Lock { exclusive, shared };
bool try_lock(const Fd& file, Lock kind = Lock::exclusive);  // false while others hold it
void lock(const Fd& file, Lock kind = Lock::exclusive);      // waits, and blocks its thread

}  // namespace kivo::files
