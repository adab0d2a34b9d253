#include "common/async/lock.h"

#include <algorithm>
#include <boost/asio/this_coro.hpp>
#include <deque>

#include "common/async/waiter.h"

namespace kivo {

struct ReadWriteLock::State : std::enable_shared_from_this<State> {
  struct Request {
    bool write;
    std::shared_ptr<Waiter> waiter;
    bool granted = false;
  };

  Mutex mutex;
  std::deque<std::shared_ptr<Request>> queue GUARDED_BY(mutex);
  int holders GUARDED_BY(mutex) = 0;  // readers, or -1 for a writer

  bool take(bool write) REQUIRES(mutex) {
    if (write ? holders != 0 : holders < 0) return false;
    holders = write ? -1 : holders + 1;
    return true;
  }

  void put_back(bool write) REQUIRES(mutex) { holders = write ? 0 : holders - 1; }

  // Lets in those at the front of the queue for whom the lock is free.
  void admit() REQUIRES(mutex) {
    while (!queue.empty() && take(queue.front()->write)) {
      queue.front()->granted = true;
      queue.front()->waiter->wake();
      queue.pop_front();
    }
  }

  void give_back(bool write) {
    Lock lock(mutex);
    put_back(write);
    admit();
  }

  void leave(const std::shared_ptr<Request>& request) {
    Lock lock(mutex);
    if (request->granted) {
      put_back(request->write);
    } else {
      std::erase(queue, request);
    }
    admit();
  }

  Guard guard(bool write) {
    Guard guard;
    guard.held_ =
        std::shared_ptr<void>(this, [state = shared_from_this(), write](void*) { state->give_back(write); });
    return guard;
  }

  Guard try_acquire(bool write) {
    Lock lock(mutex);
    return queue.empty() && take(write) ? guard(write) : Guard();
  }

  static Task<Guard> acquire(std::shared_ptr<State> state, bool write) {
    if (Guard guard = state->try_acquire(write)) co_return guard;

    auto request = std::make_shared<Request>(
        Request{write, std::make_shared<Waiter>(co_await boost::asio::this_coro::executor)});
    {
      Lock lock(state->mutex);
      state->queue.push_back(request);
      state->admit();
    }
    // A task that is aborted, or dropped with its thread, leaves the queue or gives back what it was just
    // granted.
    struct Place {
      State& state;
      std::shared_ptr<Request> request;
      ~Place() {
        if (request) state.leave(request);
      }
    } place{*state, request};
    co_await request->waiter->wait();
    place.request.reset();
    co_return state->guard(write);
  }
};

ReadWriteLock::ReadWriteLock() : state_(std::make_shared<State>()) {}
Task<ReadWriteLock::Guard> ReadWriteLock::read() { return State::acquire(state_, false); }
Task<ReadWriteLock::Guard> ReadWriteLock::write() { return State::acquire(state_, true); }

std::shared_ptr<ReadWriteLock::State> NamedLocks::find(const std::string& name) {
  Lock lock(mutex_);
  std::erase_if(locks_, [](const auto& entry) { return entry.second.expired(); });
  auto& known = locks_[name];
  auto state = known.lock();
  if (!state) known = state = std::make_shared<ReadWriteLock::State>();
  return state;
}

Task<ReadWriteLock::Guard> NamedLocks::read(const std::string& name) {
  return ReadWriteLock::State::acquire(find(name), false);
}
Task<ReadWriteLock::Guard> NamedLocks::write(const std::string& name) {
  return ReadWriteLock::State::acquire(find(name), true);
}

Task<> Condition::wait(Lock& lock) {
  auto waiter = std::make_shared<Waiter>(co_await boost::asio::this_coro::executor);
  waiters_.push_back(waiter);
  lock.lock_.unlock();
  struct Relock {
    Condition& condition;
    Lock& lock;
    const std::shared_ptr<Waiter>& waiter;
    ~Relock() {
      lock.lock_.lock();
      std::erase(condition.waiters_, waiter);
    }
  } relock{*this, lock, waiter};
  co_await waiter->wait();
}

void Condition::notify_all() {
  for (auto& waiter : waiters_) waiter->wake();
  waiters_.clear();
}

}  // namespace kivo
