#include "core/supervision/processes.h"

#include <unistd.h>

#include <filesystem>
#include <optional>
#include <sstream>

#include "common/error.h"
#include "common/files.h"
#include "common/numbers.h"

namespace kivo::supervision {
namespace {

constexpr int most_ancestors = 31;

struct Process {
  char state = 0;  // as ps shows it
  int parent = 0, group = 0;
  std::uint64_t memory = 0, used = 0, started = 0;  // bytes, and ticks of the clock
};
using Processes = std::map<int, Process>;

std::optional<Process> read_process(const std::filesystem::path& folder) {
  std::string text;
  try {
    text = files::read(folder / "stat", 4096);
  } catch (const Error&) {  // it has ended meanwhile
    return std::nullopt;
  }
  const size_t name_end = text.rfind(')');  // the name may hold anything
  if (name_end == text.npos) return std::nullopt;
  std::istringstream fields(text.substr(name_end + 1));
  Process process;
  std::string skipped;
  std::uint64_t user = 0, system = 0, pages = 0;
  fields >> process.state >> process.parent >> process.group;  // 3, 4, 5
  for (int i = 6; i < 14; ++i) fields >> skipped;
  fields >> user >> system;  // 14, 15
  for (int i = 16; i < 22; ++i) fields >> skipped;
  fields >> process.started >> skipped >> pages;  // 22, 23, 24
  if (!fields) return std::nullopt;
  process.used = user + system;
  process.memory = pages * static_cast<std::uint64_t>(::sysconf(_SC_PAGESIZE));
  return process;
}

const std::string* nearest_label(int id, const Processes& processes,
                                 const std::map<int, std::string>& tracked) {
  for (int step = 0; step <= most_ancestors; ++step) {
    if (auto label = tracked.find(id); label != tracked.end()) return &label->second;
    auto process = processes.find(id);
    if (process == processes.end() || process->second.parent == id) return nullptr;
    id = process->second.parent;
  }
  return nullptr;
}

Processes read_processes() {
  Processes processes;
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator("/proc", error)) {
    const auto id = read_number<int>(entry.path().filename().native());
    if (!id) continue;
    if (auto process = read_process(entry.path())) processes.emplace(*id, *process);
  }
  return processes;
}

}  // namespace

std::vector<int> processes_of(int group) {
  std::vector<int> found;
  for (const auto& [id, process] : read_processes())
    if (process.group == group) found.push_back(id);
  return found;
}

bool stands_still(int group) {
  for (const auto& [id, process] : read_processes())
    if (process.group == group && process.state == 'T') return true;
  return false;
}

std::map<std::string, Usage> ProcessSampler::sample(const std::map<int, std::string>& tracked) {
  const auto now = std::chrono::steady_clock::now();
  const double ticks = std::chrono::duration<double>(now - sampled_).count() * double(::sysconf(_SC_CLK_TCK));

  std::map<int, Time> times;
  const Processes processes = read_processes();
  std::map<std::string, Usage> usages;
  for (const auto& [id, process] : processes) {
    times[id] = {process.started, process.used};
    const std::string* label = nearest_label(id, processes, tracked);
    if (!label) continue;
    Usage& usage = usages[*label];
    usage.memory += process.memory;
    ++usage.processes;
    const auto before = times_.find(id);
    if (before != times_.end() && before->second.started == process.started)
      usage.cpu += double(process.used - before->second.used) / ticks;
  }
  times_ = std::move(times);
  sampled_ = now;
  return usages;
}

}  // namespace kivo::supervision
