#include "common/async/permits.h"

#include <algorithm>
#include <boost/asio/this_coro.hpp>
#include <deque>
#include <map>

#include "common/async/waiter.h"
#include "common/mutex.h"

namespace kivo {

struct Permits::State : std::enable_shared_from_this<State> {
  struct Request {
    std::shared_ptr<Waiter> waiter;
    std::string target, client;  // the second with the first before it
    bool granted = false;
  };

  Mutex mutex;
  std::deque<std::shared_ptr<Request>> queue GUARDED_BY(mutex);
  std::map<std::string, std::uint64_t> turns
      GUARDED_BY(mutex);  // of targets and clients, as long as somebody waits
  std::uint64_t turn GUARDED_BY(mutex) = 0;
  int free GUARDED_BY(mutex) = 0;

  Permit permit() {
    return Permit(this, [state = shared_from_this()](void*) {
      Lock lock(state->mutex);
      state->give_back();
    });
  }

  // To one that waits, if one does.
  void give_back() REQUIRES(mutex) {
    if (queue.empty()) {
      turns.clear();
      ++free;
      return;
    }
    const auto next =
        std::ranges::min_element(queue, {}, [this](const std::shared_ptr<Request>& request) REQUIRES(mutex) {
          return std::pair(turns[request->target], turns[request->client]);
        });
    turns[(*next)->target] = turns[(*next)->client] = ++turn;
    (*next)->granted = true;
    (*next)->waiter->wake();
    queue.erase(next);
  }

  void leave(const std::shared_ptr<Request>& request) {
    Lock lock(mutex);
    if (request->granted)
      give_back();
    else
      std::erase(queue, request);
  }
};

Permits::Permits(int count) : state_(std::make_shared<State>()) { state_->free = count; }

Permits::Permit Permits::try_take() {
  Lock lock(state_->mutex);
  if (state_->free == 0) return nullptr;
  --state_->free;
  return state_->permit();
}

Task<Permits::Permit> Permits::take(std::string target, std::string client) {
  const std::shared_ptr<State> state = state_;
  const auto request = std::make_shared<State::Request>();
  request->client = target + ' ' + client;
  request->target = std::move(target);
  request->waiter = std::make_shared<Waiter>(co_await boost::asio::this_coro::executor);
  {
    Lock lock(state->mutex);
    if (state->free > 0) {
      --state->free;
      co_return state->permit();
    }
    state->queue.push_back(request);
  }
  // A task that is aborted leaves the queue, or gives back what it was just granted.
  struct Place {
    State& state;
    std::shared_ptr<State::Request> request;
    ~Place() {
      if (request) state.leave(request);
    }
  } place{*state, request};
  co_await request->waiter->wait();
  place.request.reset();
  co_return state->permit();
}

}  // namespace kivo
