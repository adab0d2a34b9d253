#include "runtime/run/scratch.h"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include "common/beneath.h"
#include "common/error.h"
#include "common/files.h"

namespace kivo::run {
namespace {

namespace fs = std::filesystem;

constexpr const char* prefix = "kivo-scratch-";

// Nothing for a directory that isn't ours, is in use, or was thrown away before it could be locked.
Fd take(const fs::path& directory) {
  Fd opened(open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  if (opened && files::try_lock(opened) && fstat(opened.get(), &status) == 0 && status.st_uid == geteuid() &&
      status.st_nlink != 0)
    return opened;
  return {};
}

void throw_away(const fs::path& directory) {
  try {
    beneath::remove(directory);
  } catch (const Error&) {  // another run tries again
  }
}

}  // namespace

ScratchDirectory::ScratchDirectory() {
  std::error_code ignored;
  for (const auto& entry : fs::directory_iterator(fs::temp_directory_path(), ignored)) {
    if (!entry.path().filename().string().starts_with(prefix)) continue;
    if (const Fd lock = take(entry)) throw_away(entry);
  }

  while (!lock_) {  // another run may take a new one for an old one
    std::string made = fs::temp_directory_path() / (std::string(prefix) + "XXXXXX");
    if (!mkdtemp(made.data())) throw Error::system("cannot make " + made);
    path_ = made;
    lock_ = take(path_);
  }
}

ScratchDirectory::~ScratchDirectory() { throw_away(path_); }

}  // namespace kivo::run
