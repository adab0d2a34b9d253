#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/async/runtime.h"
#include "common/http/client.h"
#include "common/http/server.h"

namespace kivo::http {
namespace {

TEST(Http, First) {
  Runtime runtime(2);
  Router router;
  router.on("GET", "/projects/{id}", [](Request& request) -> Task<Response> {
    co_return reply(200, request.parameter("id"), "application/json");
  });
  Server server(runtime, router);
  Listener listener({"127.0.0.1", 0});
  Address address = listener.address();
  server.serve(std::move(listener));
  Client client;
  auto get = [&]() -> Task<std::string> {
    Response response = co_await client.send(address, {.target = "/projects/a%20b"});
    EXPECT_EQ(response.status, 200);
    co_return co_await response.body.text();
  };
  EXPECT_EQ(runtime.run(get()), "a b");
  EXPECT_EQ(runtime.run(get()), "a b");
  runtime.run(server.stop());
}

}  // namespace
}  // namespace kivo::http
