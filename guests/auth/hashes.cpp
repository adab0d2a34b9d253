#include "guests/auth/hashes.h"

#include <crypt.h>
#include <unistd.h>

#include <memory>
#include <vector>

#include "guests/lib/turns.h"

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

Turns turns(5);
std::vector<std::unique_ptr<Worker>> idle;

}  // namespace

Task<std::string> compute_hash(std::string password, std::string setting, std::string client) {
  co_await turns.take(client);
  if (idle.empty()) {
    idle.push_back(std::make_unique<Worker>());
    idle.back()->threaded = begin(*idle.back());
  }
  std::unique_ptr<Worker> worker = std::move(idle.back());
  idle.pop_back();
  worker->password = std::move(password);
  worker->setting = std::move(setting);
  co_await run(*worker);
  std::string hash = worker->hash ? worker->hash : "";
  idle.push_back(std::move(worker));
  turns.give_back(client);
  co_return hash;
}

}  // namespace kivo::guests::auth
