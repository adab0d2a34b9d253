#include "core/supervision/priorities.h"

#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <optional>
#include <thread>

#include "common/async/blocking.h"

namespace kivo::supervision {
namespace {

using namespace std::chrono_literals;

const double processors = std::thread::hardware_concurrency();
const double much = std::min(0.4, processors / 20);  // of these

std::string priority_file(int leader) { return "/proc/" + std::to_string(leader) + "/autogroup"; }

std::optional<int> priority(int leader) {
  std::string name, nice;  // "/autogroup-25 nice 0"
  int value;
  if (std::ifstream(priority_file(leader)) >> name >> nice >> value) return value;
  return std::nullopt;
}

// Whether more threads want to run than there are processors.
bool is_machine_busy() {
  double load;
  unsigned running = 0;
  std::ifstream("/proc/loadavg") >> load >> load >> load >> running;
  return running > processors;
}

}  // namespace

std::map<int, int> Sessions::changes(bool all_alike) {
  const Processes processes = read_processes();
  std::map<int, std::string> leaders;
  for (const auto& [id, process] : processes)
    if (process.session == id && is_below(::getpid(), id, processes)) leaders[id] = std::to_string(id);
  const auto usages = sampler_.sample(leaders, processes);

  std::map<std::string, double> used;
  std::size_t busy = 0;
  for (const auto& [id, name] : leaders) {
    used[name] = 0.6 * used_[name] + 0.4 * usages.at(name).cpu;
    busy += used[name] >= much;
  }
  used_ = std::move(used);

  std::map<int, int> changes;
  for (const auto& [id, name] : leaders) {
    // Three steps of nice(1) halve a share. One more or less isn't worth a change.
    const int wanted = all_alike || used_[name] < much ? 0 : int(std::lround(3 * std::log2(busy)));
    if (std::abs(priority(id).value_or(wanted) - wanted) > 1) changes[id] = wanted;
  }
  return changes;
}

Task<> share_processors(Signal closing) {
  for (Sessions sessions;; co_await sleep_for(500ms)) {
    if (!is_machine_busy()) continue;
    for (const auto [leader, priority] :
         co_await blocking([&] { return sessions.changes(closing.raised()); })) {
      co_await blocking([&] { std::ofstream(priority_file(leader)) << priority; });
      co_await sleep_for(100ms);  // Linux takes ten such changes a second from an ordinary user
    }
  }
}

}  // namespace kivo::supervision
