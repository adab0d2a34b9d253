#include "common/async/writer.h"

#include <boost/asio/this_coro.hpp>

#include "common/async/outcome.h"

namespace kivo {

Writer::Writer(const std::string& name) : thread_(name, [this] { serve(); }) {}

Writer::~Writer() {
  {
    std::lock_guard lock(mutex_);
    closing_ = true;
  }
  changed_.notify_one();
  thread_.join();
}

void Writer::push(std::function<void()> work) {
  {
    std::lock_guard lock(mutex_);
    queue_.push_back(std::move(work));
  }
  changed_.notify_one();
}

void Writer::serve() {
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [this] { return closing_ || !queue_.empty(); });
    if (queue_.empty()) return;
    auto work = std::move(queue_.front());
    queue_.pop_front();
    lock.unlock();
    work();
    work = nullptr;
    lock.lock();
  }
}

Task<> Writer::settle(Signal done) {
  namespace this_coro = boost::asio::this_coro;
  const bool throws = co_await this_coro::throw_if_cancelled();
  co_await this_coro::throw_if_cancelled(false);
  while (!done.raised()) co_await outcome(done.wait());  // an abortion ends a single wait
  co_await this_coro::throw_if_cancelled(throws);
}

}  // namespace kivo
