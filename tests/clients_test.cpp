// A project with its real runtime, asked by clients that know the ways past a proxy.
#include <gmock/gmock.h>
#include <signal.h>

#include "common/beside.h"
#include "common/crypto.h"
#include "common/files.h"
#include "common/http/wire.h"
#include "common/temporary.h"
#include "core/projects/manager.h"
#include "tests/program.h"

namespace kivo::projects {
namespace {

using testing::HasSubstr, testing::StartsWith;

TEST(Clients, FindNoWayPastTheGateway) {
  ::signal(SIGPIPE, SIG_IGN);  // as the application does
  const Temporary folder;
  files::atomic_write(folder / "key", crypto::random_bytes(32));
  Loops loop{2};
  const auto manager =
      loop.run(Manager::open(loop, {folder / "data", beside("kivo-wasm"),
                                    secrets::open_vault(folder / "vault", folder / "key"), 0}));
  const std::string id = loop.run(manager->create({.name = "Shop", .database_password = password})).id;
  const ConnectionDetails project = loop.run(manager->connections(id));
  ASSERT_EQ(sql(project.port,
                "create table films (id int); create table shut (id int); revoke all on shut from anon"),
            "");

  const std::string host = manager->get(id).hostname + ":" + std::to_string(manager->api_port()),
                    key = "apikey: " + project.anon_key + "\r\n",
                    master = "Authorization: Bearer " + project.service_role_key + "\r\n",
                    stranger = secrets::make_secrets("another project").service_key;
  auto request = [&](const std::string& line, const std::string& headers) {
    return line + " HTTP/1.1\r\nHost: " + host + "\r\nConnection: close\r\n" + headers + "\r\n";
  };
  auto get = [&](const std::string& target, const std::string& headers = "") {
    return request("GET " + target, key + headers);
  };
  auto post = [&](const std::string& framing, const std::string& body) {
    return request("POST /rest/v1/films", key + framing + "\r\n") + body;
  };
  const std::string chunked = "Transfer-Encoding: chunked",
                    shut = request("GET /rest/v1/shut", key + master);  // what none of them may smuggle in
  const std::pair<std::string, std::string> cases[] = {
      {shut, "200"},
      {get("/rest/v1/films"), "200"},

      // Requests that end elsewhere for the next one who reads them.
      {post("Content-Length: 5\r\n" + chunked, "0\r\n\r\n" + shut), "400"},
      {post(chunked + "\r\nContent-Length: 5", "0\r\n\r\n" + shut), "400"},
      {post("Transfer-Encoding: xchunked", "0\r\n\r\n" + shut), "400"},
      {post("Transfer-Encoding : chunked", "0\r\n\r\n" + shut), "400"},
      {post("Transfer-Encoding: \vchunked", "0\r\n\r\n" + shut), "400"},
      {post("Transfer-Encoding:\r\n chunked", "0\r\n\r\n" + shut), "400"},
      {post("X: y\n" + chunked, "0\r\n\r\n" + shut), "400"},
      {post("Content-Length: 0\r\nContent-Length: " + std::to_string(shut.size()), shut), "400"},
      {post(chunked, "2;\n[]\r\n0\r\n\r\n" + shut), "502"},
      {post(chunked, "2\r\n[]x\r\n0\r\n\r\n" + shut), "502"},
      {get("/rest/v1/films", "Content-Length: " + std::to_string(shut.size()) + "\r\n") + shut, "200"},
      {get("/rest/v1/films", "Connection: upgrade, http2-settings\r\nUpgrade: h2c\r\n") + shut, "200"},

      // Paths that lead elsewhere once they are resolved.
      {request("GET /storage/v1/object/public/../../../rest/v1/shut", master), "400 invalid_path"},
      {request("GET /storage/v1/object/public/%2e%2E/bucket", master), "400 invalid_path"},
      {request("GET /storage/v1/object/public/..%2Fbucket", master), "400 invalid_path"},
      {request("GET //storage/v1/object/public/a/b", ""), "401 invalid_api_key"},
      {get("//rest/v1/films"), "404 not_found"},
      {get("/%72est/v1/films"), "404 not_found"},
      {get("rest/v1/films"), "400 invalid_path"},
      {get("http://" + host + "/rest/v1/films"), "200"},
      {get("http://other.localhost/rest/v1/films"), "400 invalid_authority"},
      {get("/rest/v1/films", "Host: " + host + "\r\n"), "400 invalid_authority"},

      // Keys and tokens that are checked here and others that would count there.
      {request("GET /rest/v1/films", "apikey: " + stranger + "\r\n"), "401 invalid_api_key"},
      {get("/rest/v1/films", "Authorization: Bearer " + stranger + "\r\n"), "401 invalid_bearer_token"},
      {get("/rest/v1/films", key), "401 invalid_api_key"},
      {get("/rest/v1/films", master + master), "401 invalid_bearer_token"},
      {get("/rest/v1/films", "Connection: apikey\r\n"), "401 invalid_api_key"},
      {get("/rest/v1/shut", master + "Connection: authorization\r\n"), "401 42501"},
      {get("/rest/v1/films", "Connection: x-kivo-desktop-token, host\r\nx-kivo-desktop-token: x\r\n"), "200"},
  };
  for (const auto& [text, expected] : cases) {
    SCOPED_TRACE(text);
    const std::string answer = http::Wire({.port = manager->api_port()}).send(text).read();
    EXPECT_THAT(answer, StartsWith("HTTP/1.1 " + expected.substr(0, 3)));
    EXPECT_THAT(answer, HasSubstr(expected.substr(3 + (expected.size() > 3))));
    EXPECT_EQ(answer.find("HTTP/1.1", 1), answer.npos) << answer;
  }

  // And none past it: the runtime answers nobody but the gateway.
  const auto runtime = manager->routes().find(manager->get(id).hostname)->runtime;
  EXPECT_THAT(http::Wire(runtime->http).send(shut).read(), StartsWith("HTTP/1.1 401"));
  loop.run(manager->shutdown());
}

}  // namespace
}  // namespace kivo::projects
