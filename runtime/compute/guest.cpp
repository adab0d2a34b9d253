// The process of one app.
#include "runtime/compute/container/guest.h"

#include <fcntl.h>

#include <map>

#include "common/error.h"
#include "common/numbers.h"
#include "runtime/compute/apps.h"
#include "runtime/compute/machine/guest.h"

namespace kivo::compute {
namespace {

std::uint32_t parse_memory(std::string_view text) {
  if (const auto megabytes = read_signed_number<std::uint32_t>(text)) return *megabytes;
  throw Error("bad MEMORY_MB");
}

// What the parent has left open at a number.
Fd inherited(int number) {
  if (fcntl(number, F_SETFD, FD_CLOEXEC) < 0) throw Error("compute-guest is started by kivo-wasm itself");
  return Fd(number);
}

}  // namespace

int run_compute_guest(const std::string& name, const std::optional<std::filesystem::path>& cache_dir) {
  GuestPlan plan{.name = name,
                 .layer = {},
                 .snapshot = {},
                 .ways = {},
                 .control = Fd(0),
                 .listener = inherited(3),
                 .reports = inherited(4)};
  std::map<std::string, std::string> settings;
  for (auto& [key, value] : services::read_configuration(plan.control)) settings.emplace(key, value);
  for (const char* needed : {"FS_DIR", "MEMORY_MB", "EGRESS", "SNAPSHOT_PATH"})
    if (!settings.count(needed)) throw Error("compute-guest is started by kivo-wasm itself");
  plan.layer = settings["FS_DIR"];
  plan.snapshot = settings["SNAPSHOT_PATH"];
  plan.variables = settings["VARIABLES"];
  plan.memory_mb = parse_memory(settings["MEMORY_MB"]);
  plan.ways = parse_outbound(settings["EGRESS"]);
  if (!std::filesystem::is_regular_file(plan.layer / "fs.json"))  // gone since the start of the run
    throw Error(plan.layer.string() + ": no fs.json in it (made by compute/image/build.sh)");
  if (const services::Artifact* emulator = services::find_artifact(machine_module))
    return run_machine_guest(std::move(plan), *emulator, cache_dir);
  run_container(std::move(plan));
}

}  // namespace kivo::compute
