/*
 * Ends a database process and then removes a deputy, each only if it is named. Each has three
 * seconds of its own, and what outcome() returns for them isn't looked at. see_to() waits for both
 * before it gives its empty reply.
 */
#include "clerk/leavings.h"

#include "clerk/asker.h"
#include "clerk/deputy.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"

namespace kivo::clerk {

Task<> end(Leavings leavings) {
  using namespace std::chrono_literals;
  const Account owner = {.port = leavings.database.port, .password = leavings.database.password};
  if (leavings.process) co_await outcome(at_most(3s, Session::end_process(owner, leavings.process)));
  if (!leavings.deputy.empty()) co_await outcome(at_most(3s, Deputy::remove(owner, leavings.deputy)));
}

Reply<Leavings> see_to(const Leavings& leavings, const std::string&) {
  wait_for(end(leavings));
  return {};
}

}  // namespace kivo::clerk
