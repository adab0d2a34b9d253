#include "core/backups/streams.h"

#include <cerrno>

#include "common/error.h"
#include "common/files.h"

namespace kivo::backups {

void FileSink::write(std::string_view bytes) {
  if (bytes.size() > left_) throw Error("Backup exceeds 10 GiB");
  files::write(file_, bytes);
  left_ -= bytes.size();
}

std::size_t FileSource::read(char* bytes, std::size_t most) {
  while (true) {
    const ssize_t count = ::read(file_.get(), bytes, most);
    if (count >= 0) return static_cast<std::size_t>(count);
    if (errno != EINTR) throw Error::system("cannot read the backup");
  }
}

}  // namespace kivo::backups
