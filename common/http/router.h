// Finds the handler of a request by its path and method.
#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "common/http/message.h"

namespace kivo::http {

// The request lives until the response has been sent, streamed body included. An exception becomes a refusal
// when a broken body caused it, else it is printed and answered with 500.
//
// A layer is a handler that calls another:
//
//   Handler guarded = [router](Request& request) -> Task<Response> {
//     if (!signed_in(request)) co_return reply(401);
//     Response response = co_await router(request);
//     response.headers.set("cache-control", "no-store");
//     co_return response;
//   };
using Handler = std::function<Task<Response>(Request&)>;

// Patterns: "/projects", "/projects/{id}/start", "/files/{*path}". A segment {name} matches one segment that
// isn't empty; {*name}, at the end, matches all the rest, which may be empty. Where several match, literal
// segments win over {name}, and that over {*name}, from left to right. The path is compared as it came,
// byte for byte; parameters are decoded, and refused with 400 where that isn't UTF-8.
//
// GET answers HEAD too. A known path with another method gets 405 with `Allow`.
class Router {
 public:
  Router();

  // `method` may be "*" for every method. `body_limit` holds for what the handler reads of the body.
  Router& on(std::string_view method, std::string_view pattern, Handler handler,
             std::uint64_t body_limit = default_body_limit);

  // Sees every request whose path no pattern matches. Without it they get 404.
  Router& otherwise(Handler handler, std::uint64_t body_limit = default_body_limit);

  Task<Response> operator()(Request& request) const;

  static constexpr std::uint64_t default_body_limit = 64 * 1024;

 private:
  struct Routes;
  std::shared_ptr<Routes> routes_;  // copies share them
};

}  // namespace kivo::http
