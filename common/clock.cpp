#include "common/clock.h"

namespace kivo {
namespace {

template <class Unit>
uint64_t since_epoch() {
  auto now = std::chrono::duration_cast<Unit>(std::chrono::system_clock::now().time_since_epoch()).count();
  return now < 0 ? 0 : uint64_t(now);
}

}  // namespace

uint64_t unix_seconds() { return since_epoch<std::chrono::seconds>(); }
uint64_t unix_microseconds() { return since_epoch<std::chrono::microseconds>(); }

}  // namespace kivo
