// A small name server for guests that bring a DNS client of their own. It answers from the
// machine's resolver, and knows nothing but addresses.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/host/lookup.h"

namespace kivo::host {

// Its port on 127.0.0.1. The first call starts it, for as long as the process runs; should
// that fail, every call throws the same Error.
uint16_t dns_port();

// The reply to one message, or none to what is no query.
std::optional<std::string> answer_dns(std::string_view message,
                                      const std::function<Lookup(const std::string&, int family)>& look_up);

}  // namespace kivo::host
