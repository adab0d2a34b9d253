/*
 * Reads a comma-separated list of KEY=VALUE items into `TestHooks`, starting from no faults, and
 * refuses the whole text at the first item it can't read.
 */
#include "runtime/run/test_hooks.h"

#include <cstdint>
#include <string>

#include "common/error.h"
#include "common/numbers.h"
#include "common/text.h"

namespace kivo::run {
namespace {

std::uint32_t number(std::string_view item, std::string_view text) {
  // A plus sign is allowed; a minus sign or a value above 4294967295 is refused.
  const auto value = read_signed_number<std::uint32_t>(text);
  if (!value) throw Error("KIVO_TEST_TIER: " + std::string(item) + " wants a number");
  return *value;
}

}  // namespace

TestHooks parse_test_hooks(std::string_view text) {
  TestHooks hooks;
  while (!text.empty()) {
    const std::string_view item = cut(text, ',');
    // The first equals sign splits the item, so hold-exit=/a=b has the value /a=b.
    const size_t equals = item.find('=');
    const std::string_view key = item.substr(0, equals),
                           value = equals == item.npos ? "" : item.substr(equals + 1);
    if (equals != item.npos && key == "hold-exit") {
      hooks.tier.hold_exit = value;
    } else if (equals != item.npos && key == "fail-wake") {
      hooks.tier.failing_wakes = number(item, value);
    } else if (equals != item.npos && key == "stop-delay-ms") {
      hooks.tier.stop_delay = std::chrono::milliseconds(number(item, value));
    } else if (equals != item.npos && (key == "fail-ready" || key == "hold-ready")) {
      // Both keys share these two fields, so the later one wins: fail-ready=2,hold-ready=1 leaves
      // one held start.
      hooks.unready_starts = number(item, value);
      hooks.held = key == "hold-ready";
    } else {
      throw Error("KIVO_TEST_TIER: unknown item " + std::string(item));
    }
  }
  return hooks;
}

}  // namespace kivo::run
