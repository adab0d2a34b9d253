#include "core/gateway/handler.h"

namespace kivo::gateway {

http::Handler handler(std::shared_ptr<Routes>, std::shared_ptr<Telemetry>, std::uint16_t) {
  return [](http::Request&) -> Task<http::Response> {
    co_return http::reply(503, R"({"error":"project_stopped"})", "application/json");
  };
}

}  // namespace kivo::gateway
