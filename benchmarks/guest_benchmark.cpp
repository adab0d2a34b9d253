// What it costs to run as a guest, beside the same code run natively.
#include <sys/mman.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <fstream>
#include <list>
#include <thread>

#include "common/files.h"
#include "common/process.h"
#include "runtime/host/launch.h"

namespace kivo {
namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;
// Prints a line for each measurement, with its aim beside it. Work runs one program as a guest and
// natively, and takes the time from a file that the program leaves in a shared folder. The
// starting time and the memory of guests are measured from outside instead, with a second, small
// program that waits. run() holds the order: a first, unprinted round starts the engine, so that
// its cost falls on no printed value.
constexpr double mib = 1 << 20;
constexpr int repetitions = 7;  // the best counts: what disturbs only adds time

engine::Module load(const char* name) {
  const std::string bytes = files::read(fs::path(GUESTS) / name, 1 << 20);
  return engine::Module::compile({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

void line(const char* what, double value, const char* unit, const char* aim) {
  std::printf("%-44s %8.2f %-8s (aim: %s)\n", what, value, unit, aim);
}

class Work {
 public:
  // The process's number keeps two benchmarks that run at once out of each other's folder.
  Work() : folder_(fs::temp_directory_path() / ("guest_benchmark-" + std::to_string(getpid()))) {
    fs::create_directory(folder_);
    // 512 MiB, written before the first measurement; the stream is closed at the end of this
    // statement.
    std::ofstream(folder_ / "input") << std::string(size_t(512 * mib), 'x');
  }
  ~Work() { fs::remove_all(folder_); }

  // The best times in nanoseconds. Both run in turn, so that what disturbs one disturbs the other.
  struct Times {
    // Larger than any real time, so the first run always replaces it.
    double guest = 1e300, native = 1e300;
  };
  Times measure(const std::string& kind) {
    Times best;
    for (int i = 0; i < repetitions; ++i) {
      best.guest = std::min(best.guest, as_guest(kind));
      best.native = std::min(best.native, natively(kind));
    }
    return best;
  }

 private:
  double as_guest(const std::string& kind) {
    // The folder is the guest's root, so its "/result" is the very file that result() reads, and
    // its "/input" is the one that the native run gets.
    auto guest = host::start_general_guest({.name = "work",
                                            .arguments = {"work", kind, "/result", "/input"},
                                            .writable_dirs = {{folder_, "/"}},
                                            .program = program_});
    return result(guest.join().status == 0);
  }
  double natively(const std::string& kind) {
    Child child = start(
        {.program = fs::path(GUESTS) / "work", .arguments = {kind, folder_ / "result", folder_ / "input"}});
    return result(child.wait().success());
  }
  // Called only after the program has ended, so the file is complete. A failed run throws, as the
  // file could still hold the time of the run before.
  double result(bool success) {
    if (!success) throw Error("the work failed");
    double nanoseconds;
    std::ifstream(folder_ / "result") >> nanoseconds;
    return nanoseconds;
  }

  const fs::path folder_;
  const engine::Module program_ = load("work.wasm");
};

// 1 means as fast as native; 1.25 means that the guest takes a quarter longer.
void compare(Work& work, const char* what, const char* kind, const char* aim) {
  const auto [guest, native] = work.measure(kind);
  line(what, guest / native, "x", aim);
}

double start_time(const engine::Module& program) {
  std::vector<double> times;
  for (int i = 0; i < 50; ++i) {
    auto before = Clock::now();
    // With "not" the guest ends by itself; without it, as in size_of_guest(), it waits for a
    // signal. The time covers start and end, as join() is part of it.
    host::start_general_guest({.name = "brief", .arguments = {"wait", "not"}, .program = program}).join();
    times.push_back(Milliseconds(Clock::now() - before).count());
  }
  std::ranges::sort(times);
  return times[times.size() / 2];
}

size_t resident(std::span<uint8_t> range) {
  const size_t page = size_t(sysconf(_SC_PAGESIZE));
  // mincore fills one byte for each page and sets its lowest bit if the page is in memory: 64 KiB
  // with pages of 4 KiB need 16 bytes. It demands a range that begins at a page.
  std::vector<unsigned char> pages(range.size() / page);
  mincore(range.data(), range.size(), pages.data());
  return page * size_t(std::ranges::count_if(pages, [](unsigned char page) { return page & 1; }));
}

size_t resident() {
  size_t all = 0, pages = 0;
  // The file counts in pages, and its second number is the resident part.
  std::ifstream("/proc/self/statm") >> all >> pages;
  return pages * size_t(sysconf(_SC_PAGESIZE));
}

// What each of many guests takes of the host, beyond its own memory.
double size_of_guest(const engine::Module& program) {
  constexpr int count = 100;
  const size_t before = resident();
  size_t own = 0;
  std::list<host::RunningGuest> guests;
  for (int i = 0; i < count; ++i)
    guests.push_back(
        host::start_general_guest({.name = "waiting", .arguments = {"wait"}, .program = program}));
  // A guest has no memory to show until it has come far enough in its start, so this waits for it.
  // All guests must still be alive when the process is measured below.
  for (auto& guest : guests) {
    while (!guest.memory()) std::this_thread::yield();
    own += resident(*guest.memory());
  }
  // If the process has grown by 150 MiB and 100 MiB of it are the guests' own pages, each guest
  // costs 0.5 MiB.
  const double each = double(resident() - before - own) / count / mib;
  // All are signalled before the first is joined, so they end side by side and not one after the
  // other.
  for (auto& guest : guests) guest.signal(SIGTERM);
  for (auto& guest : guests) guest.join();
  return each;
}

void run() {
  const engine::Module wait = load("wait.wasm");
  start_time(wait);  // starts the engine
  line("start and end of a small guest", start_time(wait), "ms", "< 10");
  line("each of 100 guests, beyond its own memory", size_of_guest(wait), "MiB", "< 1");
  Work work;
  // The whole time is divided by a million: 45,000,000 ns are printed as 45 ns.
  line("a host call (args_sizes_get)", work.measure("call").guest / 1e6, "ns", "< 60");
  compare(work, "SHA-256, against native", "hash", "< 1.25");
  compare(work, "sorting, against native", "sort", "< 1.25");
  compare(work, "reading a large file, against native", "read", "< 2");
}

}  // namespace
}  // namespace kivo

int main() {
  try {
    kivo::run();
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
