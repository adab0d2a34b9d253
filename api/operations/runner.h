// Runs long actions in the background and keeps their records true.
//
//   co_await runner.start(key, "stop", project, nullptr, [=](Reporter) -> Task<Json> {
//     co_return record::to_json(co_await manager->stop(project));
//   });
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "api/operations/operations.h"
#include "common/async/loops.h"
#include "common/async/signal.h"
#include "common/async/task.h"

namespace kivo::operations {

// Records what the action does now. May be called from any thread, as long as the action runs.
using Reporter = std::function<void(const std::string& phase)>;

// Gives the operation's result, or throws. Kept until it has ended, captures and all.
using Action = std::function<Task<Json>(Reporter)>;

class Runner {
 public:
  Runner(Loops& loops, std::shared_ptr<Operations> journal);

  // Records the operation and starts its action, unless this very request was accepted
  // before: then it gives false. Throws as Operations::accept does.
  Task<bool> start(std::string key, std::string kind, std::optional<std::string> project, Json request,
                   Action action);

  // What an action may look at to learn that it isn't wanted any more. Raising it for one that has ended does
  // nothing.
  Signal cancelled(const std::string& id) const;
  void cancel(const std::string& id) const;

  // Waits until all actions have ended, for `grace` at most. What is aborted then will be
  // recorded as interrupted when the application starts again.
  Task<> stop(Duration grace);

 private:
  Loops& loops_;
  std::shared_ptr<Operations> journal_;
  struct Running;
  std::shared_ptr<Running> running_;
  Tasks tasks_;
};

}  // namespace kivo::operations
