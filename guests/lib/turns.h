// Places that clients share. Each leaves one to others. When more of them want one than there are, they take
// turns, however many each of them asks for.
//
//   co_await turns.take(client);
//   ...
//   turns.give_back(client);
#pragma once

#include <algorithm>
#include <string>
#include <unordered_map>
#include <vector>

#include "guests/lib/loop.h"

namespace kivo::guests {

class Turns {
 public:
  explicit Turns(int places) : places_(places), free_(places) {}
  Turns(const Turns&) = delete;

  Task<> take(std::string client) {
    Waiting waiting{client};
    waiting_.push_back(&waiting);
    call_next();
    while (!waiting.called) co_await waiting.turn.wait();
  }

  void give_back(const std::string& client) {
    --clients_[client].has;
    if (++free_ == places_) clients_.clear();
    call_next();
  }

 private:
  struct Waiting {
    const std::string& client;
    bool called = false;
    Signal turn = {};
  };
  struct Client {
    int has = 0;
    std::uint64_t last = 0;  // when he had his last turn
  };

  void call_next() {
    if (!free_ || waiting_.empty()) return;
    const int most = places_ - 1;
    const auto next = std::ranges::min_element(waiting_, {}, [&](const Waiting* waiting) {
      const Client& client = clients_[waiting->client];
      return std::pair(client.has >= most, client.last);
    });
    Waiting* waiting = *next;
    Client& client = clients_[waiting->client];
    if (client.has >= most) return;
    waiting_.erase(next);
    --free_;
    ++client.has;
    client.last = ++turn_;
    waiting->called = true;
    waiting->turn.raise();
  }

  const int places_;
  int free_;
  std::vector<Waiting*> waiting_;  // in the order in which they came
  std::unordered_map<std::string, Client> clients_;
  std::uint64_t turn_ = 0;
};

}  // namespace kivo::guests
