#include "runtime/services/guest.h"

namespace kivo::services {

std::string End::text() const {
  return failure.empty() ? "exited with code " + std::to_string(code) : "failed: " + failure;
}

}  // namespace kivo::services
