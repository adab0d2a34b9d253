// The places for connections, and for their wishes to hear of changes. When all are taken, whoever has the
// most of them gives the oldest connection up to the next that comes. So nobody can hold them all, however
// busy they seem, and who has only a few keeps them.
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace kivo::guests::realtime {

class Places {
 public:
  Places(size_t most, size_t most_wishes) : most_(most), most_wishes_(most_wishes) {}

  // Taken as long as this lives, or until `give_up` is called.
  class Place {
   public:
    Place(Places& places, std::string owner, std::function<void()> give_up);
    Place(const Place&) = delete;
    ~Place() { std::erase(places_.taken_, this); }

    void wish(size_t count);  // for so many in all

    std::string owner;

   private:
    friend class Places;
    size_t wishes_ = 0;
    Places& places_;
    const std::function<void()> give_up_;
  };

 private:
  void make_room(bool for_wishes);

  const size_t most_, most_wishes_;
  std::vector<Place*> taken_;  // the oldest first
};

}  // namespace kivo::guests::realtime
