// Where the front proxy sends a request, and what it wakes before.
#pragma once

#include <string>

#include "common/http/address.h"
#include "runtime/services/state.h"

namespace kivo::services {

// Holds for `prefix` itself and all below it: "/rest/v1" and "/rest/v1/films", but not "/rest/v10".
// The first route of the list that fits is taken.
struct Route {
  std::string prefix;
  std::string replacement;  // takes the prefix's place: "", "/api"
  http::Address service;
  std::string host = {};  // the Host header for the guest; empty: the client's own
  WakeSet needs = {};
  std::string function = {};  // an edge function's name: its calls take turns
};

}  // namespace kivo::services
