#include "common/async/blocking.h"

#include <boost/asio/any_completion_handler.hpp>
#include <boost/asio/associated_executor.hpp>
#include <boost/asio/async_result.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/execution_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/query.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <deque>

#include "common/async/abortable.h"
#include "common/error.h"
#include "common/mutex.h"
#include "common/thread.h"

namespace kivo {

namespace asio = boost::asio;

namespace {

// Threads come when all others are busy and go when there has been nothing to do for a while.
class Pool {
 public:
  static Pool& instance() {
    static Pool* pool = new Pool;  // never destroyed: its threads may outlive main()
    return *pool;
  }

  void run(std::function<void()> work) {
    Lock lock(mutex_);
    queue_.push_back(std::move(work));
    if (queue_.size() <= idle_ || threads_ == most_threads) return ready_.notify_one();
    try {
      Thread(
          "blocking", [this] { serve(); }, stack)
          .detach();
      ++threads_;
    } catch (const Error&) {
      // The machine has no room for another thread: the work waits for one of ours, or holds up this one.
      if (threads_ > 0) return;
      work = std::move(queue_.back());
      queue_.pop_back();
      lock.unlock();
      work();
    }
  }

 private:
  static constexpr std::size_t most_threads = 512, stack = 8 << 20;

  void serve() {
    Lock lock(mutex_);
    while (true) {
      const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
      ++idle_;
      while (queue_.empty() && ready_.wait_until(lock, end)) {
      }
      --idle_;
      if (queue_.empty()) break;
      auto work = std::move(queue_.front());
      queue_.pop_front();
      lock.unlock();
      work();
      work = nullptr;
      lock.lock();
    }
    --threads_;
  }

  Mutex mutex_;
  ConditionVariable ready_;
  std::deque<std::function<void()>> queue_ GUARDED_BY(mutex_);
  std::size_t idle_ GUARDED_BY(mutex_) = 0, threads_ GUARDED_BY(mutex_) = 0;
};

// The work that tasks of one event loop wait for. The loop's end waits for it, because it uses those tasks'
// memory.
class Pending : public asio::execution_context::service {
 public:
  using key_type = Pending;
  static inline asio::execution_context::id id;
  explicit Pending(asio::execution_context& context) : service(context) {}

  void begin() {
    Lock lock(mutex_);
    ++count_;
  }

  // `announce` is called before the loop may end.
  template <class Announce>
  void end(Announce announce) {
    Lock lock(mutex_);
    announce();
    if (--count_ == 0) none_.notify_all();
  }

 private:
  void shutdown() override {
    Lock lock(mutex_);
    while (count_ > 0) none_.wait(lock);
  }

  Mutex mutex_;
  ConditionVariable none_;
  std::size_t count_ GUARDED_BY(mutex_) = 0;
};

}  // namespace

Task<> run_on_blocking_thread(std::function<void()> work) {
  Executor executor = co_await asio::this_coro::executor;
  auto& pending = asio::use_service<Pending>(asio::query(executor, asio::execution::context));
  co_await asio::async_initiate<const asio::use_awaitable_t<>&, void()>(
      [&](auto handler) {
        // Whoever wants to notice an abortion has the slot for it.
        auto resume = std::make_shared<asio::any_completion_handler<void()>>(
            asio::bind_cancellation_slot(asio::cancellation_slot(), std::move(handler)));
        pending.begin();
        Pool::instance().run([&work, &pending, resume, executor]() mutable {
          work();
          pending.end([&] { asio::post(executor, [resume = std::move(resume)] { std::move (*resume)(); }); });
        });
      },
      asio::use_awaitable);
}

Task<std::shared_ptr<void>> notice_abortion(std::atomic<bool>& aborted) {
  auto slot = (co_await asio::this_coro::cancellation_state).slot();
  if (!slot.is_connected()) co_return nullptr;
  slot.assign([&aborted](asio::cancellation_type) { aborted = true; });
  co_return std::shared_ptr<void>(nullptr, [slot](void*) mutable { slot.clear(); });
}

}  // namespace kivo
