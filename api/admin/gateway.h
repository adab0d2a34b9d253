// A project's own services, by way of the gateway.
#pragma once

#include <string>

#include "api/admin/app.h"

namespace kivo::admin {

struct Reach {
  http::Address gateway;
  std::string host, service_key, anon_key;
};

// Throws when the project doesn't run. Nobody is kept from stopping it afterwards: the gateway says so then.
Task<Reach> reach(App& app, std::string project);

// Addresses a request to the project, with the key that may do everything. The browser never has that key.
void sign(http::Headers& headers, const Reach& reach);

}  // namespace kivo::admin
