// The moment when clients are served, and who is told.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "common/fd.h"
#include "runtime/proxy/proxies.h"

namespace kivo::run {

// Serves the ports and prints their addresses. The application that started this program gets them as one
// line on `readiness`, which is closed then, and with them the troubles of functions. Throws an Error.
std::unique_ptr<proxy::Proxies> open_ports(proxy::Ports ports, std::optional<Fd> readiness,
                                           const std::map<std::string, std::string>& troubles);

}  // namespace kivo::run
