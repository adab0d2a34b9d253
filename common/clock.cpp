/*
 * Reads the wall clock as unsigned counts since the Unix epoch and turns microsecond counts into
 * ISO 8601 text and back. The writer drops what is finer than a millisecond, while the reader
 * keeps six digits of a fraction.
 */
#include "common/clock.h"

#include <cstdlib>
#include <ctime>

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

std::string time_span(std::chrono::steady_clock::duration time) {
  using namespace std::chrono_literals;
  return time < 1s ? std::to_string(time / 1ms) + " ms" : std::to_string(time / 1s) + " seconds";
}

std::string time_text(uint64_t microseconds) {
  const std::time_t seconds = std::time_t(microseconds / 1'000'000);
  std::tm parts = {};
  char text[64];
  // tm_year counts from 1900, so a year past 9999 gets the epoch's text instead of a fifth digit.
  if (!::gmtime_r(&seconds, &parts) || parts.tm_year > 9999 - 1900) return "1970-01-01T00:00:00+00:00";
  std::strftime(text, sizeof text, "%FT%T", &parts);
  // Adding 1000 keeps leading zeros: 45 ms becomes "1045", then "045".
  const std::string fraction = std::to_string(1000 + microseconds / 1000 % 1000).substr(1);
  return text + (fraction == "000" ? "" : "." + fraction) + "+00:00";
}

std::optional<int64_t> read_time(const std::string& text) {
  std::tm parts = {};
  const char* rest = ::strptime(text.c_str(), "%Y-%m-%dT%H:%M:%S", &parts);
  if (!rest) return std::nullopt;
  int64_t fraction = 0;
  if (*rest == '.') {
    // The first digit weighs 100'000 microseconds, so ".25" gives 200'000 + 50'000. After six
    // digits the unit is 0 and further ones add nothing.
    int64_t unit = 100'000;
    for (++rest; *rest >= '0' && *rest <= '9'; ++rest, unit /= 10) fraction += (*rest - '0') * unit;
  }
  std::tm zone = {};
  rest = ::strptime(rest, "%z", &zone);
  if (!rest || *rest) return std::nullopt;
  // timegm takes the fields as UTC, so the offset comes off: 20:15 at +02:00 is 18:15 UTC.
  return (int64_t(::timegm(&parts)) - zone.tm_gmtoff) * 1'000'000 + fraction;
}

}  // namespace kivo
