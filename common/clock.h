#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

namespace kivo {

// Stands still while the machine sleeps: for deadlines, idle times and throttles.
using AwakeClock = std::chrono::steady_clock;

// Since the Unix epoch; 0 when the wall clock reads less.
uint64_t unix_seconds();
uint64_t unix_microseconds();

// How long, as failures tell it: "35 seconds", "100 ms".
std::string time_span(std::chrono::steady_clock::duration time);

// A moment in microseconds since the Unix epoch as people and programs write it: "2026-12-31T20:15:00+00:00",
// with milliseconds where it has some.
std::string time_text(uint64_t microseconds);

// The other way, with any offset or "Z". Nothing for what isn't such a text.
std::optional<int64_t> read_time(const std::string& text);

}  // namespace kivo
