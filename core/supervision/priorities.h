// Lets whoever has computed for long give way to those who have little to do.
//
// Linux shares its processors out among sessions, and each runtime, edge function and tool has one of its
// own. So projects that keep all processors busy would leave but a small part to another one's short
// question.
#pragma once

#include <map>
#include <string>

#include "common/async/signal.h"
#include "common/async/task.h"
#include "core/supervision/processes.h"

namespace kivo::supervision {

// The sessions below this process. All those that have computed much in the last seconds get together what is
// one's share otherwise.
class Sessions {
 public:
  // Who leads those whose priority should change, with the new one as in nice(1). Reads the whole process
  // table: call it on the blocking pool, twice a second.
  std::map<int, int> changes(bool all_alike = false);

 private:
  ProcessSampler sampler_;
  std::map<std::string, double> used_;  // processors, by the leader's number
};

// Sees to that until it's aborted, while more wants to run than there are processors. Once all is closing,
// everybody gets the same again, as ending is work, too. It takes no rights, and has no effect on a system
// that shares its processors out in another way.
Task<> share_processors(Signal closing);

}  // namespace kivo::supervision
