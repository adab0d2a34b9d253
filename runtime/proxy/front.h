// The one HTTP port before all services.
//
//   /auth/v1/settings  ->  wakes the database and Auth  ->  /settings on Auth's own port
#pragma once

#include <string>
#include <vector>

#include "common/async/signal.h"
#include "common/http/router.h"
#include "runtime/services/route.h"

namespace kivo::proxy {

// Passes requests on by the first route that fits, and keeps the services in use until the response is
// complete. With a token, requests must carry it in the header x-kivo-desktop-token. WebSockets end when
// `stop` is raised.
http::Handler front(std::vector<services::Route> routes, std::string token, Signal stop);

}  // namespace kivo::proxy
