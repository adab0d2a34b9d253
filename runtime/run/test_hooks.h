// KIVO_TEST_TIER makes the embedded database or PostgREST fail on purpose:
// "fail-wake=1,stop-delay-ms=500".
#pragma once

#include <string_view>

#include "runtime/postgres/tier.h"
#include "runtime/services/service.h"

namespace kivo::run {

struct TestHooks {
  postgres::TierFaults tier;

  // This many starts of PostgREST never become ready: they fail soon, or are held for the usual time.
  unsigned unready_starts = 0;
  bool held = false;
};

// Throws an Error that names the item it doesn't know.
TestHooks parse_test_hooks(std::string_view text);

}  // namespace kivo::run
