#pragma once

#include <chrono>
#include <cstdint>

namespace kivo {

// Stands still while the machine sleeps: for deadlines, idle times and throttles.
using AwakeClock = std::chrono::steady_clock;

// Since the Unix epoch; 0 when the wall clock reads less.
uint64_t unix_seconds();
uint64_t unix_microseconds();

}  // namespace kivo
