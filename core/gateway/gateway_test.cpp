#include <gtest/gtest.h>

#include "common/async/loops.h"
#include "common/crypto.h"
#include "common/http/client.h"
#include "common/http/server.h"
#include "common/http/wire.h"
#include "common/log_store.h"
#include "common/temporary.h"
#include "core/gateway/handler.h"
#include "core/secrets/secrets.h"

namespace kivo::gateway {
namespace {

using http::Request, http::Response;
using namespace std::chrono_literals;

const std::string id(32, 'a'), host = "p-" + id + ".localhost";

// Eight pixels wide, four high
constexpr const char* picture =
    "iVBORw0KGgoAAAANSUhEUgAAAAgAAAAEAQAAAACbtkNdAA"
    "AAC0lEQVR4nGNggAAAAAgAAbdYc5UAAAAASUVORK5CYII=";

// A gateway before a runtime that answers with what it received.
class GatewayTest : public testing::Test {
 protected:
  GatewayTest() {
    http::Router runtime;
    runtime.otherwise(echo, UINT64_MAX);
    http::Listener socket(http::Address{});
    route.runtime = RouteRuntime{socket.address(), "the desktop token", secrets.jwt_secret, secrets.anon_key,
                                 secrets.service_key};
    route.allowed_origins = {"http://localhost:3000"};
    runtime_server.emplace(loop, runtime);
    runtime_server->serve(std::move(socket));

    http::Listener front(http::Address{});
    address = front.address();
    own_host = host + ":" + std::to_string(address.port);
    telemetry->logs().open(folder / "administration");
    gateway.emplace(loop, handler(routes, telemetry, address.port));
    gateway->serve(std::move(front));
    routes->put(host, route);
  }
  ~GatewayTest() override {
    loop.run(gateway->stop(0s));
    loop.run(runtime_server->stop(0s));
  }

  static Task<Response> echo(Request& request) {
    if (request.path().starts_with("/realtime/")) {
      Response response = {.status = 101};
      response.headers.set("connection", "upgrade");
      response.headers.set("upgrade", "websocket");
      response.take_over = [](http::Stream stream) -> Task<> {
        for (std::string_view bytes; !(bytes = co_await stream.read()).empty();) co_await stream.write(bytes);
        stream.end();
      };
      co_return response;
    }
    if (request.target == "/storage/v1/object/b/picture?token=a.b" && request.method == "GET" &&
        !request.headers.find("range") && !request.headers.find("accept-encoding")) {
      Response response = http::reply(200, *crypto::from_base64(picture), "image/png");
      response.headers.set("etag", "x");
      response.headers.set("cache-control", "no-cache");
      co_return response;
    }
    if (request.path() == "/rest/v1/slow") {
      co_await request.gone.wait();
      left_alone.raise();
    }
    if (request.path().starts_with("/rest/v1/missing"))
      co_return http::reply(404, R"({"code":"42P01","message":"no table eyJa.b.c","hint":null})",
                            "application/json");
    std::string text = request.method + " " + request.target + "\n";
    for (const auto header : request.headers)
      text += std::string(header.name) + ": " + std::string(header.value) + "\n";
    Response response = http::reply(200, text + co_await request.body.text());
    response.headers.set("access-control-allow-origin", "*");
    co_return response;
  }

  static inline Signal left_alone;  // the runtime, by a client that asked for something slow

  struct Answer {
    int status;
    http::Headers headers;
    std::string text;
  };
  using Fields = std::vector<std::pair<std::string, std::string>>;

  Answer ask(const std::string& method, const std::string& target, const Fields& headers = {},
             std::string body = "") {
    Request request = {.method = method, .target = target, .body = std::move(body)};
    for (const auto& [name, value] : headers) request.headers.add(name, value);
    if (!request.headers.count("host")) request.headers.set("host", own_host);
    return loop.run([](http::Client client, http::Address to, Request request) -> Task<Answer> {
      Response response = co_await client.send(to, std::move(request));
      std::string text = co_await response.body.text();
      co_return Answer{response.status, response.headers, text};
    }(client, address, std::move(request)));
  }

  // "403 origin_not_allowed", or the status alone where the runtime answered.
  std::string outcome(const std::string& method, const std::string& target, const Fields& headers = {}) {
    const Answer answer = ask(method, target, headers);
    const std::string status = std::to_string(answer.status);
    return answer.text.starts_with("{\"error\"")
               ? status + " " + json::parse(answer.text)["error"].get<std::string>()
               : status;
  }

  secrets::Secrets secrets = secrets::make_secrets("p");
  const Fields with_key = {{"apikey", secrets.anon_key}};
  Temporary folder;
  Route route;
  std::shared_ptr<Routes> routes = std::make_shared<Routes>();
  std::shared_ptr<installation::Telemetry> telemetry = std::make_shared<installation::Telemetry>();
  Loops loop{2};
  std::optional<http::Server> runtime_server, gateway;
  http::Address address;
  std::string own_host;
  http::Client client;
};

TEST(Routes, AreClosedToFunctionsOfOtherProjects) {
  const Route route = {.function_client = function_address(15432)};
  EXPECT_TRUE(route.is_open_to({function_address(15432), 1}));
  EXPECT_FALSE(route.is_open_to({function_address(15433), 1}));
  EXPECT_TRUE(route.is_open_to({"127.0.0.1", 1}));
}

TEST_F(GatewayTest, LetsInOnlyWhoMayPass) {
  route.image_enabled = false;
  const std::string port = ":" + std::to_string(address.port);
  const std::string other_token = secrets::make_secrets("q").anon_key, key = secrets.anon_key,
                    to_preview = "/storage/v1/object/sign/b/o?token=a." +
                                 crypto::to_base64url(R"({"transformations":"width:9"})") + ".c";
  struct {
    const char* method;
    std::string target;
    Fields headers;
    std::string expected;
  } cases[] = {
      {"GET", "/rest/v1/t", with_key, "200"},
      {"GET", "/rest/v1/t?apikey=" + key, {}, "200"},
      {"GET", "/rest/v1/t", {{"apikey", secrets.service_key}, {"authorization", "Bearer " + key}}, "200"},
      {"GET", "/rest/v1/t", {}, "401 invalid_api_key"},
      {"GET", "/rest/v1/t", {{"apikey", other_token}}, "401 invalid_api_key"},
      {"GET",
       "/rest/v1/t",
       {{"apikey", key}, {"authorization", "Bearer " + other_token}},
       "401 invalid_bearer_token"},
      {"GET",
       "/rest/v1/t",
       {{"apikey", key}, {"authorization", "bearer " + key}},
       "401 invalid_bearer_token"},
      {"GET", "/auth/v1/health", {}, "200"},
      {"GET", "/auth/v1/health", {{"authorization", "x"}}, "401 invalid_bearer_token"},
      {"POST", "/auth/v1/health", {}, "401 invalid_api_key"},
      {"POST", "/auth/v1/callback", {{"origin", "https://provider.example"}}, "200"},
      {"GET", "/storage/v1/object/public/b/o", {}, "200"},
      {"GET", "/storage/v1/object/public/../b/o", {}, "400 invalid_path"},
      {"GET", "/storage/v1/object/public/%2e%2E/b/o", {}, "400 invalid_path"},
      {"GET", "/storage/v1/object/sign/b/o?token=a.b.c", {}, "200"},
      {"GET", to_preview, {}, "400 link_to_transformed_image"},
      {"GET", to_preview + "&token=a.b.c", {}, "400 repeated_token"},
      {"GET", "/compute/v1/f", with_key, "404 not_found"},
      {"GET", "/compute/v1", with_key, "404 not_found"},
      {"GET", "/functions/v1/f", with_key,
       "503 edge_functions_unavailable: install the runtime and enable functions in Studio"},
      {"GET", "/storage/v1/s3/b", {}, "404 s3_disabled"},
      {"POST", "/storage/v1/render/image/public/b/o", {}, "404 image_transformation_disabled"},
      {"GET", "/rest/v1/t", {{"apikey", key}, {"origin", "http://evil.example"}}, "403 origin_not_allowed"},
      {"GET", "/rest/v1/t", {{"apikey", key}, {"origin", "null"}}, "403 origin_not_allowed"},
      {"GET", "/storage/v1/object/public/site/app.js", {{"origin", "null"}}, "200"},
      {"GET", "/storage/v1/s3/site/app.js", {{"origin", "null"}}, "404 s3_disabled"},
      {"POST",
       "/storage/v1/object/public/site/app.js",
       {{"apikey", key}, {"origin", "null"}},
       "403 origin_not_allowed"},
      {"OPTIONS", "/storage/v1/upload/resumable", {}, "200"},
      {"OPTIONS", "/storage/v1/upload/resumable", {{"x-http-method-override", "POST"}}, "204"},
      {"GET",
       "/rest/v1/t",
       {{"apikey", key}, {"host", "P-" + std::string(32, 'A') + ".LOCALHOST." + port}},
       "200"},
      {"GET", "/rest/v1/t", {{"apikey", key}, {"host", host}}, "400 invalid_authority"},
      {"GET",
       "/rest/v1/t",
       {{"apikey", key}, {"host", own_host}, {"host", own_host}},
       "400 invalid_authority"},
      {"GET", "/rest/v1/t", {{"apikey", key}, {"host", "x@" + own_host}}, "400 invalid_authority"},
      {"GET", "http://other.localhost/rest/v1/t", with_key, "400 invalid_authority"},
      {"GET",
       "/rest/v1/t",
       {{"apikey", key}, {"host", "p-" + std::string(32, 'b') + ".localhost" + port}},
       "421 unknown_project"}};
  for (const auto& [method, target, headers, expected] : cases)
    EXPECT_EQ(outcome(method, target, headers), expected) << method << " " << target;
  route.runtime.reset();
  routes->put(host, route);
  EXPECT_EQ(outcome("GET", "/auth/v1/health"), "503 project_stopped");
}

TEST_F(GatewayTest, TellsTheRuntimeTheTruth) {
  route.public_api_url = "https://api.example.com:8443";
  routes->put(host, route);
  const std::string received = ask("POST", "http://" + own_host + "/rest/v1/a%2Fb?x=%zz",
                                   {{"apikey", secrets.anon_key},
                                    {"forwarded", "for=1.2.3.4"},
                                    {"x-forwarded-for", "6.6.6.6, 1.2.3.4"},
                                    {"x-forwarded-prefix", "/x"},
                                    {"x-kivo-desktop-token", "mine"}},
                                   "the body")
                                   .text;
  EXPECT_TRUE(received.starts_with("POST /rest/v1/a%2Fb?x=%zz\n")) << received;
  EXPECT_TRUE(received.ends_with("the body"));
  for (const std::string& line :
       {"host: " + own_host, "authorization: Bearer " + secrets.anon_key,
        std::string("x-forwarded-for: 1.2.3.4"), std::string("x-forwarded-host: api.example.com:8443"),
        std::string("x-forwarded-proto: https"), std::string("x-forwarded-port: 8443"),
        std::string("x-kivo-desktop-token: the desktop token")})
    EXPECT_NE(received.find("\n" + line + "\n"), received.npos) << line << "\n" << received;
  for (const char* gone : {"forwarded:", "x-forwarded-prefix", "mine", "1.2.3.4"})
    EXPECT_EQ(received.find(std::string("\n") + gone), received.npos) << gone;

  for (const auto& [written, client] :
       {std::pair("2001:db8:0:765:1:2:3:4", "2001:db8:0:700::"), std::pair("::FFFF:1.2.3.4", "1.2.3.4"),
        std::pair("1.2.3.4:5", "unknown"), std::pair("", "127.0.0.1")}) {
    const std::string other =
        ask("GET", "/rest/v1/t", {{"apikey", secrets.anon_key}, {"x-forwarded-for", written}}).text;
    EXPECT_NE(other.find("\nx-forwarded-for: " + std::string(client) + "\n"), other.npos) << other;
  }
}

TEST_F(GatewayTest, OpensItsAnswersToAllowedPagesAlone) {
  const Fields page = {{"origin", "http://localhost:3000"}};
  const Answer preflight = ask("OPTIONS", "/rest/v1/t", page), refused = ask("GET", "/rest/v1/t", page);
  EXPECT_EQ(preflight.status, 204);
  EXPECT_EQ(refused.status, 401);
  for (const Answer& answer : {preflight, refused}) {
    EXPECT_EQ(answer.headers.get("access-control-allow-origin"), "http://localhost:3000");
    EXPECT_EQ(answer.headers.get("vary"), "Origin");
    // Without it no page can go on with an upload that was cut off.
    EXPECT_NE(answer.headers.get("access-control-expose-headers").find("upload-length"), std::string::npos);
  }
  EXPECT_EQ(ask("GET", "/rest/v1/t", with_key).headers.count("access-control-allow-origin"), 0u);
  EXPECT_EQ(
      ask("GET", "/x", {{"origin", "http://localhost:3001"}}).headers.count("access-control-allow-origin"),
      0u);
  // What pages send for S3's clients and to functions has any name.
  const Fields upload = {{"origin", "http://localhost:3000"},
                         {"access-control-request-headers", "content-md5,x-colour"}};
  const auto allowed = ask("OPTIONS", "/storage/v1/s3/b/x", upload).headers;
  EXPECT_TRUE(
      allowed.get("access-control-allow-headers").ends_with("if-unmodified-since, content-md5,x-colour"));
}

TEST_F(GatewayTest, RoutesFunctionsAndSignedStorageRequests) {
  route.functions_ready = route.s3_enabled = true;
  route.functions = {{"open", false}, {"closed", true}};
  routes->put(host, route);
  EXPECT_TRUE(ask("GET", "/functions/v1/open/x?y").text.starts_with("GET /compute/v1/open/x?y\n"));
  EXPECT_EQ(outcome("GET", "/functions/v1/closed", with_key), "401 invalid_bearer_token");
  EXPECT_EQ(outcome("GET", "/functions/v1/closed", {{"authorization", "Bearer " + secrets.anon_key}}), "200");
  EXPECT_EQ(outcome("GET", "/functions/v1/other"), "404 function_not_found");
  const Fields signature = {{"authorization", "AWS4-HMAC-SHA256 x"}};
  for (const char* path : {"/storage/v1/s3/b/o", "/b/o"})
    EXPECT_TRUE(ask("PUT", path, signature).text.starts_with("PUT /storage/v1/s3/b/o\n")) << path;
  EXPECT_TRUE(ask("GET", "/b/o?X-Amz-Algorithm=x").text.starts_with("GET /storage/v1/s3/b/o?X-Amz"));
  EXPECT_EQ(outcome("PUT", "/rest/v1/t", signature), "401 invalid_api_key");
  route.probes = std::map<std::string, std::string>{{"open", "probe"}};
  routes->put(host, route);
  EXPECT_EQ(outcome("GET", "/functions/v1/open"), "503 function_deployment_in_progress");
  EXPECT_EQ(outcome("GET", "/functions/v1/open", {{"x-kivo-function-probe", "probe"}}), "200");
}

TEST_F(GatewayTest, AsksForTheStoredImageToRenderIt) {
  route.image_enabled = true;
  routes->put(host, route);
  const Fields headers = {{"apikey", secrets.anon_key},
                          {"accept", "image/webp"},
                          {"accept-encoding", "gzip"},
                          {"range", "bytes=0-1"}};
  const std::string smaller = "/storage/v1/render/image/authenticated/b/picture?width=4&t=1&token=a.b";
  const Answer whole = ask("GET", smaller, headers), head = ask("HEAD", smaller, headers);
  EXPECT_EQ(whole.text.substr(26, 4), std::string("\4\0\2\0", 4));  // its width and height
  EXPECT_EQ(head.text, "");
  for (const Answer& answer : {whole, head}) {
    EXPECT_EQ(answer.headers.get("content-type"), "image/webp");
    EXPECT_EQ(answer.headers.get("content-length"), std::to_string(whole.text.size()));
    EXPECT_EQ(answer.headers.get("vary"), "Accept");
    EXPECT_EQ(answer.headers.get("cache-control"), "no-cache");
    EXPECT_EQ(answer.headers.count("etag"), 0u);
  }
  EXPECT_EQ(outcome("GET", "/storage/v1/render/image/public/b/o?width=9"),
            "400 invalid_image_transformation");
  for (const std::string key : {"", "authenticated/"})  // the service takes both for a signed link
    EXPECT_EQ(outcome("GET", "/storage/v1/render/image/" + key + "sign/b/o?token=a&token=b", with_key),
              "400 repeated_token");
  EXPECT_EQ(outcome("DELETE", "/storage/v1/render/image/public/b/o"), "405 invalid_render_method");
  EXPECT_EQ(outcome("GET", "/storage/v1/render/image/authenticated/b/o"), "401 invalid_api_key");
}

TEST_F(GatewayTest, RendersAllImagesOfAPage) {
  route.image_enabled = true;
  routes->put(host, route);
  std::atomic<int> shown = 0;
  auto show = [&]() -> Task<> {
    Request request = {.target = "/storage/v1/render/image/authenticated/b/picture?format=avif&token=a.b"};
    request.headers = {{"host", own_host}, {"apikey", secrets.anon_key}};
    shown += (co_await client.send(address, std::move(request))).status == 200;
  };
  Tasks page;
  for (int i = 0; i < 12; ++i) page.start(loop.next(), "image", show());
  loop.run(page.join());
  EXPECT_EQ(shown, 12);
}

TEST_F(GatewayTest, CarriesWebSocketsBothWays) {
  const std::string echoed = loop.run(
      [](http::Client client, http::Address to, std::string host, std::string key) -> Task<std::string> {
        Request request = {.target = "/realtime/v1/websocket?apikey=" + key};
        request.headers = {{"host", host}, {"connection", "keep-alive, Upgrade"}, {"upgrade", "WebSocket"}};
        auto [response, stream] = co_await client.upgrade(to, std::move(request));
        if (response.status != 101) co_return std::to_string(response.status);
        co_await stream.write("hello");
        std::string echoed(co_await stream.read());
        stream.end();
        co_return echoed + std::string(co_await stream.read());
      }(client, address, own_host, secrets.anon_key));
  EXPECT_EQ(echoed, "hello");
}

TEST_F(GatewayTest, LetsGoWithAClientThatHangsUp) {
  const std::string rest = " HTTP/1.1\r\nHost: " + own_host + "\r\napikey: " + secrets.anon_key + "\r\n";
  http::Wire(address).send("GET /rest/v1/slow" + rest + "\r\n");
  loop.run(at_most(20s, left_alone.wait()));
  http::Wire(address).send("POST /rest/v1/t" + rest + "Content-Length: 9\r\n\r\nhalf");
  std::vector<std::string> entries;
  while (entries.size() < 2) entries = log_store::read(telemetry->logs().settled(), id, 0, INT64_MAX);
  for (const std::string& entry : entries)
    EXPECT_EQ(json::parse(entry)["metadata"]["status_code"], 499) << entry;
}

TEST_F(GatewayTest, LogsAndCountsEachRequest) {
  ask("GET", "/rest/v1/t", with_key);
  ask("GET", "/", {{"host", "p-" + std::string(32, 'b') + ".localhost:" + std::to_string(address.port)}});
  const auto entries = log_store::read(telemetry->logs().settled(), id, 0, INT64_MAX);
  ASSERT_EQ(entries.size(), 1u);
  EXPECT_TRUE(log_store::read(telemetry->logs().settled(), std::string(32, 'b'), 0, INT64_MAX)
                  .empty());  // no such project
  const Json entry = json::parse(entries[0]);
  EXPECT_EQ(entry["event_message"], "GET rest: HTTP 200");
  EXPECT_EQ(entry["metadata"]["status_code"], 200);
  EXPECT_EQ(entry["metadata"].size(), 3u);
  EXPECT_EQ(telemetry->families()[0].samples.size(), 2u);
}

TEST_F(GatewayTest, LogsWhyARequestFailedButNoneOfItsSecrets) {
  route.functions_ready = true;
  routes->put(host, route);
  const std::string key = secrets.anon_key, missing = "42P01: no table …";
  const std::string length(9000, 'a');
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"/rest/v1/missing?select=x&apikey=" + key, "/rest/v1/missing", missing},
      {"/rest/v1/missing%3Fapikey=" + key, "/rest/v1/missing%3Fapikey…", missing},
      {"/rest/v1/missing/" + key, "/rest/v1/missing/…", missing},
      {"/rest/v1/missing" + length, "/rest/v1/missing" + length.substr(0, 284) + "…", missing},
      {"/functions/v1/hook/password", "/functions/v1/hook/…", "function_not_found"}};
  for (const auto& [target, path, error] : cases) {
    ask("GET", target, with_key);
    const Json entry = json::parse(log_store::read(telemetry->logs().settled(), id, 0, INT64_MAX).at(0));
    EXPECT_EQ(entry["metadata"]["path"], path);
    EXPECT_EQ(entry["metadata"]["error"], error);
  }
}

}  // namespace
}  // namespace kivo::gateway
