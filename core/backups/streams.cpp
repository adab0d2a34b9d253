#include "core/backups/streams.h"

#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>

#include "common/error.h"
#include "common/files.h"
#include "core/backups/limits.h"

namespace kivo::backups {

void require_room(const Fd& file, std::uint64_t bytes) {
  constexpr std::uint64_t spare = 256 << 20, spare_files = 10'000;
  struct statvfs disk;
  if (fstatvfs(file.get(), &disk)) throw Error::system("cannot tell how much room is on the disk");
  const bool counts_files = disk.f_files > 0;
  if (disk.f_bavail * disk.f_frsize < bytes + spare || (counts_files && disk.f_favail < spare_files))
    throw Error("There is too little room left on the disk");
}

void Flushing::wrote(std::uint64_t bytes) {
  constexpr std::uint64_t most_waiting = 64 << 20;
  if ((waiting_ += bytes) < most_waiting) return;
  if (::syncfs(on_disk_.get())) throw Error::system("cannot write to the disk");
  waiting_ = 0;
}

void FileSink::write(std::string_view bytes) {
  check_();
  if (bytes.size() > left_) throw Error("Backup exceeds " + size_text(most_));
  require_room(file_, bytes.size());
  files::write(file_, bytes);
  left_ -= bytes.size();
  flushing_.wrote(bytes.size());
}

std::size_t FileSource::read(char* bytes, std::size_t most) {
  check_();
  while (true) {
    const ssize_t count = ::read(file_.get(), bytes, most);
    if (count >= 0) return static_cast<std::size_t>(count);
    if (errno != EINTR) throw Error::system("cannot read the backup");
  }
}

}  // namespace kivo::backups
