#include "core/records/platform.h"

namespace kivo::records {

const char* platform_status(State state) {
  switch (state) {
    case State::creating:
    case State::starting:
      return "COMING_UP";
    case State::running:
      return "ACTIVE_HEALTHY";
    case State::stopping:
      return "GOING_DOWN";
    case State::stopped:
      return "INACTIVE";
    case State::updating:
      return "RESTARTING";
    case State::deleting:
      return "REMOVED";
    case State::error:
      break;
  }
  return "ACTIVE_UNHEALTHY";
}

}  // namespace kivo::records
