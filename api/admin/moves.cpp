#include "api/admin/moves.h"

#include "common/failures.h"

namespace kivo::admin {

bool Moves::start(std::shared_ptr<projects::Manager> manager, moves::Run run,
                  std::function<bool()> is_allowed) {
  const Lock lock(mutex_);
  if (current_ == run.id) return false;
  if (current_ || held_.contains("") || held_.contains(run.id)) throw named_error("other_move_runs");
  const std::string connection = run.connection_id, id = run.id;
  cancelled_ = Signal();
  moves::Move move = {
      .manager = manager,
      .run = std::move(run),
      .reach = [manager,
                connection] { return moves::reach_destination(manager->installation(), connection); },
      .check_stop =
          [manager, is_allowed = std::move(is_allowed), cancelled = cancelled_] {
            if (cancelled.raised()) throw Error("Migration cancelled at a safe boundary", "cancelled");
            if (manager->closing()) throw Error(sentence_of("move_stopped_by_quitting"), "cancelled");
            if (!is_allowed()) throw named_error("move_signed_out", ". Sign in and resume the migration.");
          }};
  current_ = id;
  tasks_.start(loops_.next(), "moving to the hosted platform", carry_out(std::move(move)));
  return true;
}

Task<> Moves::carry_out(moves::Move move) {
  const std::shared_ptr<void> end(nullptr, [this](void*) {
    const Lock lock(mutex_);
    current_.reset();
  });
  co_await moves::execute(loops_, std::move(move));
}

void Moves::cancel(const std::string& run) {
  const Lock lock(mutex_);
  if (current_ == run) cancelled_.raise();
}

std::optional<std::string> Moves::current() {
  const Lock lock(mutex_);
  return current_;
}

std::shared_ptr<void> Moves::hold(const Error& refusal, const std::string& run) {
  const Lock lock(mutex_);
  if (current_ && (run.empty() || current_ == run)) throw refusal;
  const auto held = held_.insert(run);
  return {nullptr, [this, held](void*) {
            const Lock lock(mutex_);
            held_.erase(held);
          }};
}

}  // namespace kivo::admin
