// Memory that clients share. Each may have as much as he leaves free for others, so that no one uses it up.
#pragma once

#include <algorithm>
#include <string>
#include <unordered_map>

namespace kivo::guests {

class Room {
 public:
  explicit Room(size_t all) : all_(all) {}
  Room(const Room&) = delete;

  // False if the client would have more than he leaves.
  bool take(const std::string& client, size_t size) {
    if (!size) return true;
    size_t& own = clients_[client];
    if (own + size > all_ - std::min(all_, taken_ + size)) {
      if (!own) clients_.erase(client);
      return false;
    }
    own += size;
    taken_ += size;
    return true;
  }
  void give_back(const std::string& client, size_t size) {
    if (!size) return;
    taken_ -= size;
    const auto own = clients_.find(client);
    if (!(own->second -= size)) clients_.erase(own);
  }

  // What a client has for one purpose, and gives back with this.
  class Part {
   public:
    Part(Room& room, std::string client) : room_(room), client_(std::move(client)) {}
    Part(const Part&) = delete;
    ~Part() { room_.give_back(client_, size_); }

    bool resize(size_t size) {  // false, and as before, if he would have more than he leaves
      if (size > size_ && !room_.take(client_, size - size_)) return false;
      if (size < size_) room_.give_back(client_, size_ - size);
      size_ = size;
      return true;
    }

   private:
    Room& room_;
    const std::string client_;
    size_t size_ = 0;
  };

 private:
  const size_t all_;
  size_t taken_ = 0;
  std::unordered_map<std::string, size_t> clients_;  // what each has
};

}  // namespace kivo::guests
