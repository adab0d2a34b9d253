#include "runtime/postgres/data_dir.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <charconv>
#include <chrono>
#include <thread>

#include "common/beneath.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/print.h"
#include "runtime/postgres/package.h"

namespace kivo::postgres {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

fs::path sibling(fs::path path, const char* suffix) {
  if (!path.has_filename()) path = path.parent_path();
  if (!path.has_filename() || path.filename() == "..")
    throw Error(path.string() + " has no name to make a sibling of");
  return path += suffix;
}

fs::path resolve(const fs::path& path) {
  if (path.empty()) throw Error("the data directory needs a name");
  if (fs::exists(path)) return fs::canonical(path);
  const fs::path parent = path.has_parent_path() ? path.parent_path() : ".";
  if (!path.has_filename()) return resolve(parent);
  fs::create_directories(parent);
  const fs::path place = fs::canonical(parent) / path.filename();
  if (fs::is_symlink(fs::symlink_status(place)))
    throw Error(path.string() +
                " is a symbolic link to a missing directory; create the target or pass its path");
  return place;
}

// Whether another process with this number runs. One that was killed may keep it for a while.
bool runs(const std::string& process) {
  pid_t id = 0;
  std::from_chars(process.data(), process.data() + process.size(), id);
  if (id <= 0 || id == getpid()) return false;
  const Fd end(int(syscall(SYS_pidfd_open, id, 0)));
  pollfd ended = {end.get(), POLLIN, 0};
  return end && poll(&ended, 1, 0) == 0;
}

// The file says who holds the lock. Where that process is gone, only what is left of its database does, which
// is about to end.
Fd lock(const fs::path& data_dir) {
  const fs::path path = sibling(data_dir, ".lock");
  Fd file = files::private_file(path);
  for (auto end = std::chrono::steady_clock::now() + 30s; !files::try_lock(file);
       std::this_thread::sleep_for(1ms)) {
    std::string holder = files::read(path, 100);
    holder.erase(holder.find_last_not_of(" \r\n\t") + 1);
    if (runs(holder) || std::chrono::steady_clock::now() > end)
      throw Error(path.string() + " is locked by another runner" +
                  (holder.empty() ? "" : " (pid " + holder + ")") + ": it is using this data directory");
  }
  if (ftruncate(file.get(), 0) < 0) throw Error::system(path.string());
  files::write(file, std::to_string(getpid()));
  return file;
}

void unpack(const host::Image& image, const fs::path& directory) {
  for (uint32_t i = 1; i < image.count(); ++i) {  // 0 is the directory itself
    const host::Image::Entry entry = image.entry(i);
    if (entry.is_file)
      files::write(files::private_file(directory / entry.path), image.contents(i));
    else
      files::private_dir(directory / entry.path);
  }
}

// The directory gets its name when all of it is on the disk. What an interrupted run left has another name,
// and is thrown away.
void create(const fs::path& path) {
  print_line("datadir: making " + path.string() + " from the template");
  const fs::path draft = sibling(path, ".init");
  fs::remove_all(draft);
  // Whatever was the reason for a failure, such as a full disk: it gets its room back.
  const std::shared_ptr<void> at_end(nullptr, [&](void*) {
    std::error_code ignored;
    fs::remove_all(draft, ignored);
  });
  files::private_dir(draft);
  unpack(*load_template(), draft);
  const Fd written(open(draft.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!written || syncfs(written.get()) < 0) throw Error::system(draft.string());
  fs::rename(draft, path);
  files::flush_directory(path.parent_path());
}

// Whether it belongs to us, or to whoever the data directory belongs to.
bool is_ours(const fs::path& path, const fs::path& data_dir) {
  struct stat file, directory;
  if (lstat(path.c_str(), &file) < 0 || lstat(data_dir.c_str(), &directory) < 0) return false;
  return file.st_uid == geteuid() || file.st_uid == directory.st_uid;
}

}  // namespace

DataDir prepare_data_dir(const fs::path& given) try {
  const fs::path path = resolve(given);
  Fd held = lock(path);
  if (!fs::exists(path) || fs::directory_iterator(path) == fs::directory_iterator())
    create(path);
  else if (!beneath::has_file(path, "PG_VERSION"))
    throw Error(path.string() + " is neither empty nor a data directory");
  return {path, std::move(held)};
} catch (const fs::filesystem_error& error) {
  throw Error(error.path1().string() + ": " + error.code().message());
}

std::string disk_trouble(const fs::path& data_dir) {
  constexpr off_t room = 32 << 20;  // for two files of its log
  const Fd file(open(data_dir.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
  if (file && fallocate(file.get(), 0, 0, room) == 0) return "";
  for (int known : {ENOSPC, EDQUOT, EROFS, EIO})
    if (errno == known) return std::generic_category().message(known);
  return "";  // not every disk can be asked
}

std::string kept_password(const fs::path& data_dir) {
  const fs::path path = sibling(resolve(data_dir), ".password");
  // In a directory like /tmp, others could have put one there that they know.
  if (auto kept = files::read_if_present(path, 1000); kept && !kept->empty() && is_ours(path, data_dir))
    return *kept;
  const std::string password = crypto::to_hex(crypto::random_bytes(32));
  files::atomic_write(path, password);
  return password;
}

void check_password_text(const std::string& password) {
  if (password.find_first_of(std::string("\0\r\n", 3)) != password.npos)
    throw Error("the password may not have a line break or a NUL in it");
}

}  // namespace kivo::postgres
