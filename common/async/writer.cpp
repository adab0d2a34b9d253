#include "common/async/writer.h"

#include <boost/asio/this_coro.hpp>

#include "common/async/outcome.h"

namespace kivo {

Writer::Writer(const std::string& name) : thread_(name, [this] { serve(); }) {}

Writer::~Writer() {
  {
    Lock lock(mutex_);
    closing_ = true;
  }
  changed_.notify_one();
  thread_.join();
}

void Writer::push(std::function<void()> work) {
  {
    Lock lock(mutex_);
    queue_.push_back(std::move(work));
  }
  changed_.notify_one();
}

void Writer::serve() {
  Lock lock(mutex_);
  while (true) {
    while (!closing_ && queue_.empty()) changed_.wait(lock);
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
