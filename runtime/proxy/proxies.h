// The ports that clients reach: HTTP for all services, and the database's. Both are served on one thread
// of their own, named "proxy".
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "common/http/server.h"
#include "runtime/proxy/sql_port.h"
#include "runtime/services/route.h"

namespace kivo::proxy {

struct Ports {
  http::Listener http;
  std::vector<services::Route> routes;
  std::string desktop_token;  // that each request must carry; empty: none is asked for
  std::vector<SqlPort> sql;   // none where the database is somebody else's
};

class Proxies {
 public:
  // Clients that have connected before are served now. Throws an Error if no thread can be started.
  explicit Proxies(Ports ports);
  ~Proxies();  // ends what is still open

  // Accepts nobody any more and ends connections that would stay open for ever: idle ones and WebSockets.
  // `drained` is called on the proxy's thread when the requests in progress have ended. The database ends its
  // sessions itself.
  void stop(std::function<void()> drained);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace kivo::proxy
