// The places for connections. When all are taken, whoever has the most of them gives the oldest up to the
// next that comes. So nobody can hold them all, however busy they seem, and who has only a few keeps them.
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace kivo::guests::realtime {

class Places {
 public:
  explicit Places(size_t most) : most_(most) {}

  // Taken as long as this lives, or until `give_up` is called.
  class Place {
   public:
    Place(Places& places, std::string owner, std::function<void()> give_up);
    Place(const Place&) = delete;
    ~Place() { std::erase(places_.taken_, this); }

    std::string owner;

   private:
    friend class Places;
    Places& places_;
    const std::function<void()> give_up_;
  };

 private:
  void make_room();

  const size_t most_;
  std::vector<Place*> taken_;  // the oldest first
};

}  // namespace kivo::guests::realtime
