// The places for connections, for their wishes to hear of changes, and the memory that they take. When there
// is no more of something, whoever has the most of it gives the oldest connection up. So nobody can hold it
// all, however busy he seems, and who has only a little keeps it.
#pragma once

#include <array>
#include <functional>
#include <string>
#include <vector>

namespace kivo::guests::realtime {

class Places {
 public:
  enum Kind { connections, wishes, bytes, kinds };
  explicit Places(std::array<size_t, kinds> most) : most_(most) {}

  // Taken as long as this lives, or until `give_up` is called.
  class Place {
   public:
    Place(Places& places, std::string owner, std::function<void()> give_up);
    Place(const Place&) = delete;
    ~Place() { std::erase(places_.taken_, this); }

    void has(Kind kind, size_t amount);  // in all

    std::string owner;

   private:
    friend class Places;
    std::array<size_t, kinds> amounts_ = {1};
    Places& places_;
    const std::function<void()> give_up_;
  };

 private:
  void make_room(Kind kind);

  const std::array<size_t, kinds> most_;
  std::vector<Place*> taken_;  // the oldest first
};

}  // namespace kivo::guests::realtime
