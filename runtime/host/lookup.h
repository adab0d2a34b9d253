// Host names, as the machine's own resolver knows them.
#pragma once

#include <string>
#include <vector>

#include "runtime/host/address.h"

namespace kivo::host {

struct Lookup {
  // Guests are told these numbers.
  enum Result : char { found = 0, no_such_name = 1, try_again = 2, failed = 3 } result = failed;
  std::vector<Address> addresses;  // distinct, with port 0, in the resolver's order
};

// Waits as long as the resolver does, seconds perhaps. `family` is AF_INET, AF_INET6
// or AF_UNSPEC for both.
Lookup look_up(const std::string& name, int family);

}  // namespace kivo::host
