/*
 * Derives the program's directories from the environment and judges whether a directory is private
 * enough. The data and cache directories are only named here, not made; the one among the
 * temporary files is also created. Without a usable home the lookups return nothing and leave it
 * to the caller to go on or give up.
 */
#include "runtime/run/paths.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

#include "common/error.h"
#include "runtime/services/say.h"

namespace kivo::run {
namespace {

namespace fs = std::filesystem;
using services::say;

// `variable` names the directory itself, else it lies below the home directory.
std::optional<fs::path> user_dir(const char* variable, const char* below_home) {
  // A relative value is passed over, as the XDG rules demand. XDG_CACHE_HOME=/c gives
  // /c/kivo-wasm; without it, HOME=/h gives /h/.cache/kivo-wasm.
  const char* directory = std::getenv(variable);
  if (directory && *directory == '/') return fs::path(directory) / "kivo-wasm";
  const char* home = std::getenv("HOME");
  if (!home || !*home) return std::nullopt;
  return fs::path(home) / below_home / "kivo-wasm";
}

}  // namespace

std::optional<fs::path> user_data_dir(std::string_view name) {
  auto directory = user_dir("XDG_DATA_HOME", ".local/share");
  if (directory) *directory /= name;
  return directory;
}

std::optional<fs::path> find_cache_dir(const std::optional<fs::path>& chosen) {
  if (chosen) return chosen;
  auto directory = user_dir("XDG_CACHE_HOME", ".cache");
  if (!directory) say("no cache directory (set --cache-dir or HOME); decompressing modules into memory");
  return directory;
}

fs::path temporary_cache_dir(const fs::path& otherwise) {
  const fs::path directory = fs::temp_directory_path() / "kivo-wasm";
  mkdir(directory.c_str(), 0700);  // unless it is there
  struct stat status;
  // lstat doesn't follow a symbolic link, so a link that somebody else put under this name is not
  // taken for our directory. Mode 0700 passes, 0750 doesn't.
  const bool ours = lstat(directory.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
                    status.st_uid == geteuid() && (status.st_mode & 077) == 0;
  return ours ? directory : otherwise;
}

void check_dir(const fs::path& path) {
  constexpr fs::perms others = fs::perms::group_all | fs::perms::others_all;
  // A missing or empty directory passes whatever its mode, since closing it takes nothing from
  // anyone.
  if (fs::exists(path) && !fs::is_empty(path) && (fs::status(path).permissions() & others) != fs::perms::none)
    throw Error(path.string() +
                " holds files that other users can reach; choose another directory, or close it (chmod 700)");
}

}  // namespace kivo::run
