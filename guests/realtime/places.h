// The places for connections, for their wishes to hear of changes, and the memory that they take. When there
// is no more of something, whoever has the most of it gives the oldest connection up. So nobody can hold it
// all, however busy he seems, and who has only a little keeps it.
#pragma once

#include <algorithm>
#include <array>
#include <functional>
#include <string>
#include <unordered_map>
#include <vector>

namespace kivo::guests::realtime {

// Who has something that all share. Anybody can have many accounts, so those who come from one address count
// together first.
struct Owner {
  std::string address, user;
};

// Who has the most, of those at the address with the most: the first of what he has, which gives way.
template <class Thing, class Amount>
Thing most_owned(std::vector<Thing> all, Amount amount) {
  std::erase_if(all, [&](const Thing& one) { return !amount(one); });
  for (const auto name : {&Owner::address, &Owner::user}) {
    std::unordered_map<std::string, size_t> owned;
    for (const Thing& one : all) owned[one->owner.*name] += amount(one);
    const auto most =
        std::ranges::max_element(all, {}, [&](const Thing& one) { return owned[one->owner.*name]; });
    std::erase_if(all,
                  [&, whose = (*most)->owner.*name](const Thing& one) { return one->owner.*name != whose; });
  }
  return all.front();
}

class Places {
 public:
  enum Kind { connections, wishes, bytes, kinds };
  explicit Places(std::array<size_t, kinds> most) : most_(most) {}

  // Taken as long as this lives, or until `give_up` is called.
  class Place {
   public:
    Place(Places& places, Owner owner, std::function<void()> give_up);
    Place(const Place&) = delete;
    ~Place() { std::erase(places_.taken_, this); }

    void has(Kind kind, size_t amount);  // in all

    Owner owner;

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
