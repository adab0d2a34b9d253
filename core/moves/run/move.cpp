/*
 * Writes each new phase of a move to disk as it begins, after asking whether to stop, and lets a
 * step that may be broken off end early.
 */
#include "core/moves/run/move.h"

#include "common/async/blocking.h"
#include "common/async/watched.h"
#include "common/clock.h"

namespace kivo::moves {

Task<> Move::save() {
  co_await blocking([this] { save_run(*manager->installation(), run); });
}

Task<> Move::begin(std::string phase) {
  check_stop();
  run.phase = std::move(phase);
  run.updated_at = unix_seconds();
  co_await save();
}

Task<> Move::promptly(Task<> step) const {
  const Checkpoint wanted = [this]() -> Task<> {
    check_stop();
    co_return;
  };
  co_await watched(wanted, std::move(step));
}

}  // namespace kivo::moves
