#include "common/async/loops.h"

#include <algorithm>
#include <atomic>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <future>
#include <thread>
#include <vector>

#include "common/async/lock.h"
#include "common/async/signal.h"
#include "common/error.h"
#include "common/mutex.h"
#include "common/print.h"
#include "common/thread.h"

namespace kivo {

namespace asio = boost::asio;

namespace {

class Loop : public asio::io_context {
 public:
  Loop() : io_context(1), busy_(get_executor()) {}
  using io_context::shutdown;

  void serve() {
    while (true) {
      try {
        run();
        return;
      } catch (const std::exception& error) {
        print_line(std::string("Unexpected error in an event loop: ") + error.what());
      }
    }
  }

 private:
  asio::executor_work_guard<asio::io_context::executor_type> busy_;
};

}  // namespace

struct Loops::Threads {
  std::vector<std::unique_ptr<Loop>> loops;
  std::vector<Thread> threads;
  std::atomic<std::size_t> turn = 0;

  // What waits in one loop may hold sockets or timers of another: all of it goes before the first loop does.
  ~Threads() {
    for (auto& loop : loops) loop->stop();
    threads.clear();
    for (auto& loop : loops) loop->shutdown();
  }
};

Loops::Loops(unsigned threads, const std::string& name) : threads_(std::make_unique<Threads>()) {
  if (threads == 0) threads = std::max(1u, std::thread::hardware_concurrency());
  for (unsigned i = 0; i < threads; ++i) {
    Loop& loop = *threads_->loops.emplace_back(std::make_unique<Loop>());
    threads_->threads.emplace_back(name, [&loop] { loop.serve(); });
  }
}

Loops::~Loops() = default;

Executor Loops::next() { return thread(threads_->turn++ % size()); }
Executor Loops::thread(std::size_t index) const { return threads_->loops[index]->get_executor(); }
std::size_t Loops::size() const { return threads_->loops.size(); }

void Loops::run_blocking(Task<> task) {
  std::promise<void> done;
  asio::co_spawn(next(), std::move(task),
                 [&](std::exception_ptr error) { error ? done.set_exception(error) : done.set_value(); });
  done.get_future().get();
}

struct Tasks::State {
  struct Entry {
    Executor where;
    asio::cancellation_signal signal;
    bool aborted = false;  // perhaps before it began; only its own thread looks

    void abort() {
      aborted = true;
      signal.emit(asio::cancellation_type::terminal);
    }
  };
  Mutex mutex;
  Condition ended GUARDED_BY(mutex);
  std::vector<std::shared_ptr<Entry>> entries GUARDED_BY(mutex);

  // Counts a task until it's gone, be it that it has ended or that its thread ended before it began.
  static std::shared_ptr<void> place(std::shared_ptr<State> state, std::shared_ptr<Entry> entry) {
    Lock lock(state->mutex);
    state->entries.push_back(entry);
    return std::shared_ptr<void>(entry.get(), [state, entry](void*) {
      Lock lock(state->mutex);
      std::erase(state->entries, entry);
      if (state->entries.empty()) state->ended.notify_all();
    });
  }

  static Task<> run(std::shared_ptr<void> /*place*/, std::string name, Task<> task) {
    auto cancellation = co_await asio::this_coro::cancellation_state;
    try {
      co_await std::move(task);
    } catch (const std::exception& error) {
      if (cancellation.cancelled() == asio::cancellation_type::none) print_line(name + ": " + error.what());
    }
  }
};

Tasks::Tasks() : state_(std::make_shared<State>()) {}
Tasks::~Tasks() { abort(); }

void Tasks::start(Executor where, std::string name, Task<> task) {
  auto entry = std::make_shared<State::Entry>(where);
  auto body = State::run(State::place(state_, entry), std::move(name), std::move(task));
  asio::post(where, [where, entry, body = std::move(body)]() mutable {
    asio::co_spawn(where, std::move(body),
                   asio::bind_cancellation_slot(entry->signal.slot(), [entry](const std::exception_ptr&) {}));
    if (entry->aborted) entry->abort();
  });
}

std::size_t Tasks::running() const {
  Lock lock(state_->mutex);
  return state_->entries.size();
}

void Tasks::abort() {
  Lock lock(state_->mutex);
  for (auto& entry : state_->entries) {
    asio::post(entry->where, [entry] { entry->abort(); });
  }
}

Task<> Tasks::join() {
  auto state = state_;
  Lock lock(state->mutex);
  while (!state->entries.empty()) co_await state->ended.wait(lock);
}

Task<> Tasks::stop(Duration grace) {
  if (grace > Duration::zero()) {
    try {
      co_return co_await at_most(grace, join());
    } catch (const Error& error) {
      if (error.code() != "timed_out") throw;
    }
  }
  abort();
  co_await join();
}

}  // namespace kivo
