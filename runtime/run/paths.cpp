#include "runtime/run/paths.h"

#include <cstdlib>

namespace kivo::run {
namespace {

namespace fs = std::filesystem;

// `variable` names the directory itself, else it lies below the home directory.
std::optional<fs::path> user_dir(const char* variable, const char* below_home) {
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

std::optional<fs::path> user_cache_dir() { return user_dir("XDG_CACHE_HOME", ".cache"); }

}  // namespace kivo::run
