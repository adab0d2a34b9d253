// What client applications get when they ask for a project.
#pragma once

#include <cstdint>
#include <memory>

#include "common/http/server.h"
#include "core/gateway/routes.h"
#include "core/installation/telemetry.h"

namespace kivo::gateway {

// `port` is the one on which clients reach the gateway.
http::Handler handler(std::shared_ptr<Routes> routes, std::shared_ptr<installation::Telemetry> telemetry,
                      std::uint16_t port);

// For the server of that handler: where places run short, projects and their clients have equal shares.
http::ServerOptions server_options(std::shared_ptr<const Routes> routes, std::uint16_t port);

}  // namespace kivo::gateway
