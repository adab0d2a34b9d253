// Places that clients share. When more of them want one than there are, they take turns, however many each of
// them asks for.
//
//   co_await turns.take(client);
//   ...
//   turns.give_back();
#pragma once

#include <algorithm>
#include <string>
#include <unordered_map>
#include <vector>

#include "guests/lib/loop.h"

namespace kivo::guests {

class Turns {
 public:
  explicit Turns(int places) : free_(places) {}
  Turns(const Turns&) = delete;

  Task<> take(std::string client) {
    if (free_) {
      --free_;
      co_return;
    }
    Waiting waiting{client};
    waiting_.push_back(&waiting);
    while (!waiting.called) co_await waiting.turn.wait();
  }

  void give_back() {
    if (waiting_.empty()) {
      last_.clear();
      ++free_;
      return;
    }
    const auto next = std::ranges::min_element(
        waiting_, {}, [&](const Waiting* waiting) { return last_[waiting->client]; });
    Waiting* waiting = *next;
    waiting_.erase(next);
    last_[waiting->client] = ++turn_;
    waiting->called = true;
    waiting->turn.raise();
  }

 private:
  struct Waiting {
    const std::string& client;
    bool called = false;
    Signal turn = {};
  };
  int free_;
  std::vector<Waiting*> waiting_;                        // in the order in which they came
  std::unordered_map<std::string, std::uint64_t> last_;  // when each client had his last turn
  std::uint64_t turn_ = 0;
};

}  // namespace kivo::guests
