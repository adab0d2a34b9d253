#include "core/supervision/failures.h"

#include "common/failures.h"
#include "common/numbers.h"

namespace kivo::supervision {
namespace {

constexpr struct {
  std::string_view part;
  FailureName failure;
} causes[] = {{"unable to make memory executable", "modules_blocked"},
              {"Address already in use", "port_in_use"},
              {"is locked by another runner", "database_locked"},
              {"No space left on device", "disk_full"},
              {"Permission denied", "files_closed"}};

constexpr const char* service_ended = "service_ended";

// " (port 4711)", of "Cannot listen on 127.0.0.1:4711: Address already in use".
std::string taken_port(std::string_view line) {
  const std::size_t end = line.find(": Address already in use");
  if (end == line.npos) return "";
  const std::string_view address = line.substr(0, end);
  const auto port = read_number<std::uint16_t>(address.substr(address.rfind(':') + 1));
  return port ? " (port " + std::to_string(*port) + ")" : "";
}

}  // namespace

std::optional<Error> failure_category(std::string_view line) {
  for (const auto& [part, failure] : causes)
    if (line.find(part) != line.npos) return named_error(failure, taken_port(line));
  if (line.starts_with("kivo-wasm: postgres keeps crashing")) return named_error("database_crashes");

  for (std::string_view service : {"postgres", "postgrest", "auth", "storage", "realtime"}) {
    const std::string prefix = "kivo-wasm: " + std::string(service) + " ";
    if (!line.starts_with(prefix)) continue;
    std::string_view rest = line.substr(prefix.size());
    const std::string subject = "The " + std::string(service) + " ",
                      kind = service == "postgres" ? database_failed : service_ended;
    if (rest.starts_with("failed during shutdown:"))
      return Error(subject + sentence_of("service_failed"), kind);
    constexpr std::string_view before = "exited with code ", after = " during shutdown";
    if (!rest.starts_with(before) || !rest.ends_with(after) || rest.size() <= before.size() + after.size())
      continue;
    rest.remove_prefix(before.size());
    rest.remove_suffix(after.size());
    if (auto code = read_signed_number<int>(rest))
      return Error(subject + sentence_of("service_ended") + " " + std::to_string(*code) + " during shutdown",
                   kind);
  }
  return std::nullopt;
}

bool names_cause(const Error& failure) {
  return failure.code() != service_ended && failure.code() != database_failed;
}

}  // namespace kivo::supervision
