#include "core/supervision/priorities.h"

#include <unistd.h>

#include <fstream>
#include <optional>
#include <thread>

#include "common/async/blocking.h"
#include "common/async/signal.h"

namespace kivo::supervision {
namespace {

using namespace std::chrono_literals;

std::string priority_file(int leader) { return "/proc/" + std::to_string(leader) + "/autogroup"; }

std::optional<int> priority(int leader) {
  std::string name, nice;  // "/autogroup-25 nice 0"
  int value;
  if (std::ifstream(priority_file(leader)) >> name >> nice >> value) return value;
  return std::nullopt;
}

// A share becomes a quarter with six steps of nice(1).
int priority_for(double processors) { return processors < 0.4 ? 0 : processors < 0.8 ? 6 : 12; }

// Whether more threads want to run than there are processors.
bool is_machine_busy() {
  double load;
  unsigned running = 0;
  std::ifstream("/proc/loadavg") >> load >> load >> load >> running;
  return running > std::thread::hardware_concurrency();
}

}  // namespace

std::map<int, int> Sessions::changes() {
  const Processes processes = read_processes();
  std::map<int, std::string> leaders;
  for (const auto& [id, process] : processes)
    if (process.session == id && is_below(::getpid(), id, processes)) leaders[id] = std::to_string(id);
  const auto usages = sampler_.sample(leaders, processes);

  std::map<int, int> changes;
  std::map<std::string, double> used;
  for (const auto& [id, name] : leaders) {
    used[name] = 0.6 * used_[name] + 0.4 * usages.at(name).cpu;
    const int wanted = priority_for(used[name]);
    if (priority(id).value_or(wanted) != wanted) changes[id] = wanted;
  }
  used_ = std::move(used);
  return changes;
}

Task<> share_processors() {
  for (Sessions sessions;; co_await sleep_for(500ms)) {
    if (!is_machine_busy()) continue;
    for (const auto [leader, priority] : co_await blocking([&] { return sessions.changes(); })) {
      co_await blocking([&] { std::ofstream(priority_file(leader)) << priority; });
      co_await sleep_for(100ms);  // Linux takes ten such changes a second from an ordinary user
    }
  }
}

}  // namespace kivo::supervision
