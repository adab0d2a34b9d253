#include "runtime/postgres/data_dir.h"

#include <poll.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <charconv>
#include <chrono>
#include <thread>

#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "runtime/postgres/programs.h"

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

// The directory gets its name when all of it is on the disk. What an interrupted run left has another name,
// and is thrown away.
void create(const fs::path& path, const Fd& lock) {
  const fs::path draft = sibling(path, ".init");
  fs::remove_all(draft);
  files::private_dir(draft);
  give_away(draft);
  const Child initdb = start(
      {.program = "initdb",
       .arguments = {"-D" + here, "--username=postgres", "--auth-host=scram-sha-256", "--auth-local=reject",
                     "--encoding=UTF8", "--locale=C.UTF-8", "--sync-method=syncfs"},
       .directory = draft,
       .lock = lock.get()});
  if (const ExitStatus status = initdb.wait(); !status.success())
    throw Error("making the database failed (" + status.text() + ")");
  fs::rename(draft, path);
  files::flush_directory(path.parent_path());
}

}  // namespace

DataDir prepare_data_dir(const fs::path& given) try {
  const fs::path path = resolve(given);
  Fd held = lock(path);
  if (!fs::exists(path) || fs::is_empty(path))
    create(path, held);
  else if (!fs::is_regular_file(path / "PG_VERSION"))
    throw Error(path.string() + " is neither empty nor a data directory");
  return {path, std::move(held)};
} catch (const fs::filesystem_error& error) {
  throw Error(error.path1().string() + ": " + error.code().message());
}

std::string kept_password(const fs::path& data_dir) {
  const fs::path path = sibling(resolve(data_dir), ".password");
  if (auto kept = files::read_if_present(path, 1000); kept && !kept->empty()) return *kept;
  const std::string password = crypto::to_hex(crypto::random_bytes(32));
  files::atomic_write(path, password);
  return password;
}

void check_password_text(const std::string& password) {
  if (password.find_first_of(std::string("\0\r\n", 3)) != password.npos)
    throw Error("the password may not have a line break or a NUL in it");
}

}  // namespace kivo::postgres
