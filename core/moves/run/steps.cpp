#include "core/moves/run/steps.h"

#include "common/async/outcome.h"
#include "common/async/signal.h"

namespace kivo::moves {

Task<> take_step(std::function<Task<>()> step, std::function<Task<bool>()> is_done) {
  for (int attempt = 1;; attempt++) {
    const auto failure = co_await outcome(step());
    if (!failure) co_return;
    // A later attempt may also find what an earlier one has finished meanwhile.
    if (failure->code() != "unanswered" && attempt == 1) throw *failure;
    co_await sleep_for(attempt * std::chrono::seconds(1));
    if (co_await is_done()) co_return;
    if (failure->code() != "unanswered" || attempt == 3) throw *failure;
  }
}

}  // namespace kivo::moves
