#include "common/files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "common/error.h"
#include "common/ids.h"

namespace kivo::files {
namespace {

namespace fs = std::filesystem;

Fd open(const fs::path& path, int flags, mode_t mode = 0) {
  Fd file(::open(path.c_str(), flags | O_CLOEXEC, mode));
  if (!file) throw Error::system("cannot open " + path.string());
  return file;
}

std::string read_all(const Fd& file, size_t limit, const std::string& name) {
  std::string content;
  struct stat status;
  if (fstat(file.get(), &status) == 0 && S_ISREG(status.st_mode))
    content.reserve(std::min(size_t(status.st_size), limit));  // large ones grow slowly
  for (char part[65536];;) {
    ssize_t count = ::read(file.get(), part, sizeof part);
    if (count == 0) return content;
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) throw Error::system("cannot read " + name);
    if (content.size() + count > limit)
      throw Error(name + " has more than " + std::to_string(limit) + " bytes", "file_too_large");
    content.append(part, count);
  }
}

}  // namespace

void private_dir(const fs::path& path) {
  if (!path.has_relative_path()) throw Error("No private folder can be made of \"" + path.string() + "\"");
  if (!path.has_filename()) return private_dir(path.parent_path());  // "a/b/" would follow a link b
  if (fs::is_symlink(fs::symlink_status(path))) throw Error("Managed directories cannot be symlinks");
  int made = mkdir(path.c_str(), 0700);
  if (made < 0 && errno == ENOENT && path.has_parent_path() && !fs::exists(path.parent_path())) {
    private_dir(path.parent_path());
    made = mkdir(path.c_str(), 0700);
  }
  if (made < 0 && errno != EEXIST) throw Error::system("cannot create " + path.string());
  // Once opened, it can't be exchanged for a link any more.
  Fd directory = open(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  if (fchmod(directory.get(), 0700) < 0) throw Error::system("cannot make " + path.string() + " private");
}

Fd private_file(const fs::path& path) { return open(path, O_RDWR | O_CREAT | O_NOFOLLOW, 0600); }

void atomic_write(const fs::path& path, std::string_view content) {
  Replacement replacement(path);
  write(replacement.file(), content);
  replacement.commit();
}

std::string set_aside(const fs::path& path) {
  fs::path kept = fs::path(path).replace_extension(".damaged");
  auto is_taken = [&] { return fs::is_directory(kept) || (fs::is_directory(path) && fs::exists(kept)); };
  for (int number = 2; is_taken(); ++number)  // by what nothing can take the place of
    kept.replace_extension(".damaged" + std::to_string(number));
  fs::rename(path, kept);
  return kept.filename();
}

Replacement::Replacement(fs::path path) : path_(std::move(path)) {
  if (!path_.has_parent_path()) throw Error("Missing parent");
  draft_ = path_;
  draft_.replace_extension(new_uuid() + ".tmp");
  file_ = open(draft_, O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW, 0600);
}

Replacement::~Replacement() {
  if (!draft_.empty()) unlink(draft_.c_str());
}

void Replacement::commit() {
  flush(file_);
  if (rename(draft_.c_str(), path_.c_str()) < 0) throw Error::system("cannot replace " + path_.string());
  draft_.clear();
  flush_directory(path_.parent_path());
}

std::string read(const fs::path& path, size_t limit) {
  return read_all(open(path, O_RDONLY), limit, path.string());
}

std::optional<std::string> read_if_present(const fs::path& path, size_t limit) {
  try {
    return read(path, limit);
  } catch (const Error& error) {
    if (error.number() == ENOENT) return std::nullopt;
    throw;
  }
}

Mapping map(const fs::path& path) {
  const Fd file = open(path, O_RDONLY);
  struct stat status;
  if (fstat(file.get(), &status) < 0) throw Error::system("cannot open " + path.string());
  const size_t size = status.st_size;
  if (size == 0) return {};
  void* start = mmap(nullptr, size, PROT_READ, MAP_SHARED, file.get(), 0);
  if (start == MAP_FAILED) throw Error::system("cannot map " + path.string());
  return {{static_cast<const char*>(start), size},
          {start, [size](const void* mapped) { munmap(const_cast<void*>(mapped), size); }}};
}

std::string read(const Fd& file, size_t limit) { return read_all(file, limit, "the input"); }

void write(const Fd& file, std::string_view bytes) {
  while (!bytes.empty()) {
    ssize_t count = ::write(file.get(), bytes.data(), bytes.size());
    if (count >= 0)
      bytes.remove_prefix(count);
    else if (errno != EINTR)
      throw Error::system("cannot write");
  }
}

void flush(const Fd& file) {
  if (fsync(file.get()) < 0) throw Error::system("cannot write to the disk");
}

void flush_directory(const fs::path& path) { flush(open(path, O_RDONLY | O_DIRECTORY)); }

bool try_lock(const Fd& file, Lock kind) {
  while (flock(file.get(), (kind == Lock::shared ? LOCK_SH : LOCK_EX) | LOCK_NB) < 0) {
    if (errno == EWOULDBLOCK) return false;
    if (errno != EINTR) throw Error::system("cannot lock");
  }
  return true;
}

void lock(const Fd& file, Lock kind) {
  while (flock(file.get(), kind == Lock::shared ? LOCK_SH : LOCK_EX) < 0)
    if (errno != EINTR) throw Error::system("cannot lock");
}

}  // namespace kivo::files
