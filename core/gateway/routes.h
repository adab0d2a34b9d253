// Where the gateway finds each project. The manager of projects writes this table;
// requests read it.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/http/address.h"
#include "common/mutex.h"

namespace kivo::gateway {

// The runtime that serves a project, and the keys that requests to it must carry.
struct RouteRuntime {
  http::Address http;         // its front proxy
  std::string desktop_token;  // by which the front proxy knows the gateway
  std::string jwt_secret;
  std::string anon_key;
  std::string service_key;
};

// The address from which a project's functions ask the gateway. It goes by the port of the project's
// database, which no other has.
std::string function_address(std::uint16_t sql_port);

struct Route {
  std::vector<std::string> allowed_origins;
  std::optional<std::string> public_api_url;
  std::optional<RouteRuntime> runtime;  // while one is ready
  bool image_enabled = false;
  bool s3_enabled = false;

  // Edge functions: whether calls must carry a valid token, and, while a deployment is
  // being tried, the token that lets its own probe through.
  std::map<std::string, bool> functions;
  std::map<std::string, std::string> function_troubles;  // why some of them don't run
  bool functions_ready = false;
  std::optional<std::map<std::string, std::string>> probes;

  std::string function_client;  // from where the project's own functions ask; others' are sent away
  bool is_open_to(const http::Address& client) const;
};

// Routes by host name. A request keeps the route that it found, whatever happens to the
// table meanwhile.
class Routes {
 public:
  std::shared_ptr<const Route> find(std::string_view hostname) const;  // none: null
  std::vector<std::shared_ptr<const Route>> all() const;

  void put(const std::string& hostname, Route route);
  void change(const std::string& hostname, const std::function<void(Route&)>& action);  // where there is one
  void remove(const std::string& hostname);

 private:
  mutable SharedMutex mutex_;
  std::map<std::string, std::shared_ptr<const Route>, std::less<>> routes_ GUARDED_BY(mutex_);
};

}  // namespace kivo::gateway
