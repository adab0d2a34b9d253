#include "core/supervision/failures.h"

#include <algorithm>

#include "common/numbers.h"

namespace kivo::supervision {
namespace {

constexpr std::pair<std::string_view, std::string_view> causes[] = {
    {"unable to make memory executable",
     "macOS blocked executable service modules; rebuild the app with the required runtime entitlements"},
    {"Address already in use", "A configured local port is already in use"},
    {"is locked by another runner", "Another runtime still holds this project's database lock"},
    {"No space left on device", "The project volume has run out of disk space"},
    {"Permission denied", "The runtime cannot access a required file or directory"}};

constexpr std::string_view crashing = "kivo-wasm: postgres keeps crashing",
                           crashed = "The database has crashed three times within a minute";

}  // namespace

std::optional<std::string> failure_category(std::string_view line) {
  for (auto [part, message] : causes)
    if (line.find(part) != line.npos) return std::string(message);
  if (line.starts_with(crashing)) return std::string(crashed);

  for (std::string_view service : {"postgres", "postgrest", "auth", "storage", "realtime"}) {
    const std::string prefix = "kivo-wasm: " + std::string(service) + " ";
    if (!line.starts_with(prefix)) continue;
    std::string_view rest = line.substr(prefix.size());
    const std::string subject = "The " + std::string(service) + " service ";
    if (rest.starts_with("failed during shutdown:")) return subject + "failed during shutdown";
    constexpr std::string_view before = "exited with code ", after = " during shutdown";
    if (!rest.starts_with(before) || !rest.ends_with(after) || rest.size() <= before.size() + after.size())
      continue;
    rest.remove_prefix(before.size());
    rest.remove_suffix(after.size());
    if (auto code = read_signed_number<int>(rest))
      return subject + "exited with code " + std::to_string(*code) + " during shutdown";
  }
  return std::nullopt;
}

bool names_cause(std::string_view failure) {
  return failure == crashed || std::any_of(std::begin(causes), std::end(causes),
                                           [&](const auto& cause) { return cause.second == failure; });
}

}  // namespace kivo::supervision
