// The move to the hosted platform that is being carried out, if there is one.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "common/mutex.h"
#include "core/moves/execution.h"

namespace kivo::admin {

class Moves {
 public:
  explicit Moves(Loops& loops) : loops_(loops) {}
  Loops& loops() const { return loops_; }  // by which reviews are rehearsed, too

  // Lets the move run in the background. It ends where it can as soon as `is_allowed` says no. Gives false
  // when this very one runs already, and throws when another one does.
  bool start(std::shared_ptr<projects::Manager> manager, moves::Run run, std::function<bool()> is_allowed);

  // At the next point where that does no harm.
  void cancel(const std::string& run);

  std::optional<std::string> current();  // its identifier

  // No move begins while the result is kept, or only that of the given `run` doesn't. Throws `refusal` while
  // it runs.
  std::shared_ptr<void> hold(const Error& refusal, const std::string& run = "");

  // In the background, too.
  void remove(std::shared_ptr<projects::Manager> manager, moves::Leftovers leftovers) {
    tasks_.start(loops_.next(), "removing what moves have left",
                 moves::remove_leftovers(std::move(manager), std::move(leftovers)));
  }

  Task<> stop(Duration grace) { return tasks_.stop(grace); }

 private:
  Task<> carry_out(moves::Move move);

  Loops& loops_;
  Mutex mutex_;
  std::optional<std::string> current_ GUARDED_BY(mutex_);
  std::multiset<std::string> held_ GUARDED_BY(mutex_);  // runs, or "" for all of them
  Signal cancelled_ GUARDED_BY(mutex_);
  Tasks tasks_;
};

}  // namespace kivo::admin
