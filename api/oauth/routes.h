// The authorization server's endpoints.
#pragma once

#include <functional>
#include <string>

#include "api/oauth/authorization.h"
#include "common/http/router.h"

namespace kivo::oauth {

struct Endpoints {
  Store& store;
  std::function<Origins()> origins;  // at the moment of a request
  std::string consent_page;          // a request's identifier is put behind it
};

// `endpoints` must outlast the router.
void add_routes(http::Router& router, const Endpoints& endpoints);

}  // namespace kivo::oauth
