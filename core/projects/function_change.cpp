#include "core/projects/function_change.h"

#include "common/async/blocking.h"
#include "common/failures.h"
#include "core/records/rules.h"

namespace kivo::projects {

using functions::Tree;

Checkpoint while_open(std::shared_ptr<Manager> manager, Checkpoint check) {
  return [manager, check]() -> Task<> {
    // A coroutine's captures go with its closure, so it gets its own.
    return [](std::shared_ptr<Manager> manager, Checkpoint check) -> Task<> {
      if (manager->closing()) throw named_error("shutting_down");
      co_await check();
    }(manager, check);
  };
}

static Task<> make(Manager& manager, const Manager::Turn& turn, FunctionChange& change, bool was_running,
                   const Checkpoint& check) {
  if (was_running) co_await manager.stop(turn);
  co_await blocking([&] { change.tree.begin(change.part, change.next); });
  if (was_running || change.prove) co_await manager.start(turn);
  if (change.prove)
    co_await until(*manager.stop_requests().watch(turn.project()), watched(check, change.prove()));
  if (!was_running && change.prove) co_await manager.stop(turn);
  co_await check();
}

Task<> apply(Manager& manager, const Manager::Turn& turn, FunctionChange change, Requester requester,
             Checkpoint check) {
  const std::string& project = turn.project();
  const bool was_running = manager.installation()->registry.get(project).state == State::running;
  auto failure = co_await outcome(make(manager, turn, change, was_running, check));
  if (!failure) {
    requester.report("committing");
    failure = co_await outcome(blocking([&] { change.tree.commit(change.part); }));
  }
  const std::string hostname = records::hostname_of(project);
  if (!failure) {
    manager.routes().change(hostname, [](gateway::Route& route) { route.probes.reset(); });
    co_await outcome(blocking([&] { change.tree.recover(); }));  // old versions go, if not now then later
    co_return;
  }
  requester.report("rolling_back");
  co_await outcome(manager.stop(turn));  // it has ended, and what went wrong is known
  const auto trouble = co_await outcome(blocking([&] { change.tree.recover(); }));
  if (was_running)  // the rest of the project needs no functions, and the next start tries again to undo this
    if (const auto refusal = co_await outcome(manager.start(turn))) throw *refusal;
  if (trouble) throw *trouble;
  throw *failure;
}

}  // namespace kivo::projects
