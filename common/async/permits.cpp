#include "common/async/permits.h"

#include <algorithm>
#include <boost/asio/this_coro.hpp>
#include <chrono>
#include <deque>
#include <map>
#include <tuple>

#include "common/async/waiter.h"
#include "common/mutex.h"

namespace kivo {

struct Permits::State : std::enable_shared_from_this<State> {
  using Clock = std::chrono::steady_clock;
  struct Request {
    std::shared_ptr<Waiter> waiter;
    std::string target, client;  // the second with the first before it
    bool granted = false;
  };

  Mutex mutex;
  std::deque<std::shared_ptr<Request>> queue GUARDED_BY(mutex);
  // For how long targets and clients have had places, as long as somebody waits. Who comes later begins with
  // what whoever got the last place had: else those before him would wait until he has had as much.
  std::map<std::string, Clock::duration> used GUARDED_BY(mutex);
  std::map<std::string, Clock::duration> last
      GUARDED_BY(mutex);  // among all targets, and the clients of each
  int free GUARDED_BY(mutex) = 0, most_of_one GUARDED_BY(mutex) = 0, least_of_one GUARDED_BY(mutex) = 0;
  std::map<std::string, int> held GUARDED_BY(mutex);  // by target

  bool has_room(const std::string& target) const REQUIRES(mutex) {
    if (target.empty()) return free > 0;
    const auto found = held.find(target);
    const int own = found == held.end() ? 0 : found->second;
    return own < least_of_one || (free > 0 && own < most_of_one);
  }

  bool grant(const std::string& target) REQUIRES(mutex) {
    if (!has_room(target)) return false;
    --free;
    ++held[target];
    return true;
  }

  Permit permit(const std::string& target, const std::string& client = "") {
    return Permit(this, [state = shared_from_this(), target, client, begin = Clock::now()](void*) {
      Lock lock(state->mutex);
      for (const std::string& user : {target, client}) state->used[user] += Clock::now() - begin;
      state->give_back(target);
    });
  }

  // To those that wait and may have one: mostly one, but a target without any gets one in any case.
  void give_back(const std::string& target) REQUIRES(mutex) {
    ++free;
    if (--held[target] == 0) held.erase(target);
    if (queue.empty()) used.clear(), last.clear();
    while (grant_next()) {
    }
  }

  bool grant_next() REQUIRES(mutex) {
    const auto order = [this](const std::shared_ptr<Request>& request) REQUIRES(mutex) {
      return std::tuple(!has_room(request->target), used[request->target], used[request->client]);
    };
    const auto next = std::ranges::min_element(queue, {}, order);
    if (next == queue.end() || !grant((*next)->target)) return false;
    last["all"] = std::max(last["all"], used[(*next)->target]);
    last["of " + (*next)->target] = std::max(last["of " + (*next)->target], used[(*next)->client]);
    (*next)->granted = true;
    (*next)->waiter->wake();
    queue.erase(next);
    return true;
  }

  void leave(const std::shared_ptr<Request>& request) {
    Lock lock(mutex);
    if (request->granted)
      give_back(request->target);
    else
      std::erase(queue, request);
  }
};

Permits::Permits(int count, int most_of_one, int least_of_one) : state_(std::make_shared<State>()) {
  Lock lock(state_->mutex);
  state_->free = count;
  state_->most_of_one = most_of_one;
  state_->least_of_one = least_of_one;
}

Permits::Permit Permits::try_take(const std::string& target) {
  Lock lock(state_->mutex);
  return state_->grant(target) ? state_->permit(target) : nullptr;
}

Task<Permits::Permit> Permits::take(std::string target, std::string client) {
  const std::shared_ptr<State> state = state_;
  const auto request = std::make_shared<State::Request>();
  request->client = target + ' ' + client;
  request->target = std::move(target);
  request->waiter = std::make_shared<Waiter>(co_await boost::asio::this_coro::executor);
  {
    Lock lock(state->mutex);
    if (state->grant(request->target)) co_return state->permit(request->target, request->client);
    state->used[request->target] = std::max(state->used[request->target], state->last["all"]);
    state->used[request->client] =
        std::max(state->used[request->client], state->last["of " + request->target]);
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
  co_return state->permit(request->target, request->client);
}

}  // namespace kivo
