// Places for a number of tasks at a time.
//
//   Permits places(8);
//   auto place = co_await at_most(5s, places.take());
//   if (auto place = places.try_take()) ...
//
// Where those for whom the places are may hold them for as long as they like, `most_of_one` leaves some to
// others:
//
//   Permits places(16, 8);
//   if (auto place = places.try_take(project)) ...
//
// But a few of them hold all places together. Where more would do no harm, each has some in any case:
//
//   Permits places(16, 8, 2);
#pragma once

#include <climits>
#include <memory>
#include <string>

#include "common/async/task.h"

namespace kivo {

class Permits {
 public:
  // Gives the place back when the last copy is dropped, on whatever thread that is.
  using Permit = std::shared_ptr<void>;

  explicit Permits(int count, int most_of_one = INT_MAX, int least_of_one = 0);

  // Waits for a free place, in the order of the calls. Where somebody is named for whom a place is, and who
  // asked for it, the next one is for whoever has had places for the shortest time since the queue began, and
  // for his client of whom the same holds.
  Task<Permit> take(std::string target = "", std::string client = "");

  // Empty when none is free.
  Permit try_take(const std::string& target = "");

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace kivo
