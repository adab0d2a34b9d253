// A move while it's carried out.
#pragma once

#include <functional>
#include <memory>

#include "core/moves/inspection/destination.h"
#include "core/moves/run/runs.h"
#include "core/projects/manager.h"

namespace kivo::moves {

using projects::Manager;

struct Move {
  std::shared_ptr<Manager> manager;
  Run run;
  Reach reach;

  // Called wherever the move can end without harm: throws if it shall. From any thread.
  std::function<void()> check_stop;

  std::filesystem::path folder() const { return run_folder(*manager->installation(), run.id); }
  std::filesystem::path stage() const { return folder() / "stage"; }
  Task<> save();
  Task<> begin(std::string phase);  // and checks before whether to stop

  // Awaits what may end anywhere without harm, and so does as soon as the move is to stop: a platform that
  // hangs would keep it for minutes. Not for reach(): a token that is being renewed would be lost.
  Task<> promptly(Task<> step) const;
  template <class T>
  Task<T> promptly(Task<T> step) const {
    std::optional<T> result;
    co_await promptly(store(std::move(step), result));
    co_return std::move(*result);
  }
};

}  // namespace kivo::moves
