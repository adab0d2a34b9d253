#include "core/installation/data_directory.h"

#include <SQLiteCpp/Database.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "common/failures.h"
#include "common/files.h"
#include "core/records/rules.h"

namespace kivo::installation {
namespace fs = std::filesystem;
namespace {

constexpr const char* folders[] = {"administration", "projects", "cache", "locks"};

// What an earlier start made that never got as far as the registry.
bool is_begun(const fs::path& data_directory) {
  for (const auto& entry : fs::directory_iterator(data_directory))
    if (std::ranges::count(folders, entry.path().filename()) == 0) return false;
  return fs::exists(data_directory / "administration");
}

// Another program's file may have the same name.
bool has_registry(const fs::path& data_directory) {
  const fs::path path = data_directory / "registry.sqlite";
  if (!fs::is_regular_file(path)) return has_projects(data_directory) || is_begun(data_directory);
  try {
    SQLite::Database store(path.string(), SQLite::OPEN_READONLY, 5000);
    return store.execAndGet("SELECT count(*)=0 OR sum(name='retired_secrets') FROM sqlite_master").getInt();
  } catch (const SQLite::Exception&) {  // damaged, or in use
    return true;
  }
}

}  // namespace

bool has_projects(const fs::path& data_directory) {
  std::error_code none;
  for (const auto& entry : fs::directory_iterator(data_directory / "projects", none))
    if (records::is_id(entry.path().filename().string())) return true;
  return false;
}

void take_data_directory(const fs::path& path) {
  struct stat status;
  const bool exists = ::lstat(path.c_str(), &status) == 0;
  if (exists && !S_ISDIR(status.st_mode)) throw Error(path.string() + " is no folder, or a link to one");
  if (exists) {
    if (status.st_uid != ::geteuid())
      throw Error(path.string() + " belongs to another user, and can't hold your projects");
    if (!fs::is_empty(path) && !has_registry(path))
      throw Error(path.string() + " holds other files. Choose a new or an empty folder for your projects");
  }
  files::private_dir(path);
  // At once: whatever happens from now on, it's known to be ours.
  if (!has_projects(path)) files::private_file(path / "registry.sqlite");
}

Fd lock_data_directory(const fs::path& data_directory) {
  take_data_directory(data_directory);
  for (const char* folder : folders) files::private_dir(data_directory / folder);
  Fd lock = files::private_file(data_directory / "locks" / "application.lock");
  if (!files::try_lock(lock)) throw named_error("second_instance");
  return lock;
}

}  // namespace kivo::installation
