#include "guests/auth/hashes.h"

#include <crypt.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <unordered_map>
#include <vector>

#ifdef __wasm__
#include <wasi/api.h>

extern "C" {
#include "guests/lib/thread.h"
__attribute__((import_module("vidizud_os"), import_name("pipe"))) int os_pipe(int ends[2]);
}
#endif

namespace kivo::guests::auth {
namespace {

// A thread and its work. The thread touches nothing else, and asks for no memory.
struct Worker {
  int asked = 0;           // how often
  int ends[2] = {-1, -1};  // of the pipe through which the thread says that it's done
  std::string password, setting;
  crypt_data data = {};
  const char* hash = nullptr;
  bool threaded = false;  // else it works where it's asked, and all wait

  void compute() { hash = crypt_r(password.c_str(), setting.c_str(), &data); }
};

#ifdef __wasm__

void work(void* given) {
  Worker& worker = *static_cast<Worker*>(given);
  for (int done = 0;; ++done) {
    while (__atomic_load_n(&worker.asked, __ATOMIC_ACQUIRE) == done)
      __builtin_wasm_memory_atomic_wait32(&worker.asked, done, -1);
    worker.compute();
    const __wasi_ciovec_t word = {reinterpret_cast<const std::uint8_t*>("."), 1};
    __wasi_size_t written;
    if (__wasi_fd_write(worker.ends[1], &word, 1, &written)) __builtin_trap();
  }
}

bool begin(Worker& worker) { return !os_pipe(worker.ends) && start_thread(work, &worker) > 0; }

void ask(Worker& worker) {
  __atomic_fetch_add(&worker.asked, 1, __ATOMIC_RELEASE);
  __builtin_wasm_memory_atomic_notify(&worker.asked, 1);
}

#else  // for tests, in which nobody else waits

bool begin(Worker&) { return false; }
void ask(Worker&) {}

#endif

Task<> run(Worker& worker) {
  if (!worker.threaded) co_return worker.compute();
  ask(worker);
  co_await readable(worker.ends[0]);
  char word;
  if (read(worker.ends[0], &word, 1) != 1) std::abort();
}

class Workers {
 public:
  Task<Worker*> take(const std::string& client) {
    if (idle_.empty() && all_.size() < most) {
      auto worker = std::make_unique<Worker>();
      worker->threaded = begin(*worker);
      idle_.push_back(worker.get());
      all_.push_back(std::move(worker));
    }
    if (!idle_.empty()) {
      Worker* worker = idle_.back();
      idle_.pop_back();
      co_return worker;
    }
    Waiting waiting{client};
    waiting_.push_back(&waiting);
    while (!waiting.worker) co_await waiting.turn.wait();
    co_return waiting.worker;
  }

  void give_back(Worker* worker) {
    if (waiting_.empty()) {
      served_.clear();
      idle_.push_back(worker);
      return;
    }
    const auto next = std::ranges::min_element(
        waiting_, {}, [&](const Waiting* waiting) { return served_[waiting->client]; });
    Waiting* waiting = *next;
    waiting_.erase(next);
    served_[waiting->client] = ++turn_;
    waiting->worker = worker;
    waiting->turn.raise();
  }

 private:
  struct Waiting {
    const std::string& client;
    Worker* worker = nullptr;
    Signal turn = {};
  };
  static constexpr size_t most = 4;
  std::vector<std::unique_ptr<Worker>> all_;
  std::vector<Worker*> idle_;
  std::vector<Waiting*> waiting_;                          // in the order in which they came
  std::unordered_map<std::string, std::uint64_t> served_;  // when each client had its last turn
  std::uint64_t turn_ = 0;
};

Workers workers;

}  // namespace

Task<std::string> compute_hash(std::string password, std::string setting, std::string client) {
  Worker* worker = co_await workers.take(client);
  worker->password = std::move(password);
  worker->setting = std::move(setting);
  co_await run(*worker);
  std::string hash = worker->hash ? worker->hash : "";
  workers.give_back(worker);
  co_return hash;
}

}  // namespace kivo::guests::auth
