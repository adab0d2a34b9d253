// The moment when clients are served, and who is told.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "common/fd.h"
#include "runtime/proxy/proxies.h"

namespace kivo::run {

// Serves the ports and prints their addresses. The application that started this program gets them as one
// line on `readiness`, which is closed then. Throws an Error.
std::unique_ptr<proxy::Proxies> open_ports(proxy::Ports ports, std::optional<Fd> readiness);

}  // namespace kivo::run
