// For tests: the administration of a data directory, asked as a browser asks it.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>

#include "api/admin/server.h"
#include "common/async/loops.h"
#include "common/beside.h"
#include "common/crypto.h"
#include "common/files.h"
#include "common/http/client.h"
#include "common/temporary.h"

namespace kivo::admin {

using namespace std::chrono_literals;
using Fields = std::map<std::string, std::string>;

struct Answer {
  int status;
  http::Headers headers;
  std::string text;

  // Throws when the text isn't JSON, and error() also when it has no "error", so a test fails
  // there instead of comparing an empty string.
  Json json() const { return kivo::json::parse(text); }
  std::string error() const { return json().at("error"); }
};

// Each test gets its own manager and server on a temporary folder. Call sign_in before asking for
// what needs a session: until then cookie and csrf are empty, and send leaves such headers out.
class AdminTest : public testing::Test {
 protected:
  AdminTest() {
    ::signal(SIGPIPE, SIG_IGN);  // as the application does
    // Key and pages are written first, as the vault and the server are opened on them below.
    files::atomic_write(folder / "key", crypto::random_bytes(32));
    std::filesystem::create_directories(folder / "pages/manage-assets");
    files::atomic_write(folder / "pages/index.html", "the page");
    files::atomic_write(folder / "pages/manage-assets/app.js", "the script");
    manager =
        loop.run(projects::Manager::open(loop, {folder / "data", beside("stand_in_runtime"),
                                                secrets::open_vault(folder / "vault", folder / "key"), 0}));
    open();
  }
  ~AdminTest() override {
    // Each run waits for its task, so these steps don't overlap. They stand in the destructor's
    // body because loop and manager still exist there.
    loop.run(server->stop());
    loop.run(manager->shutdown());
    loop.run(server->finish());
  }

  // Sets server, origin and host together. A test may call it again for another port or a public
  // origin; the new server is started before the assignment lets go of the old one.
  void open(std::uint16_t port = http::lasting_port(), std::optional<std::string> public_origin = {}) {
    server = loop.run(AdminServer::start(
        loop, {.assets = folder / "pages",
               .password_hash = {},
               .launch_at_login =
                   [this](std::optional<bool> enable) { return at_login = enable.value_or(at_login); },
               .port = port,
               .manager = manager,
               .origin = public_origin}));
    origin = server->origin();
    host = origin.substr(origin.find("://") + 3);
  }

  Answer send(std::uint16_t port, const std::string& method, const std::string& target, const Fields& headers,
              std::string body = "") {
    http::Request request = {.method = method, .target = target, .body = std::move(body)};
    // Empty values are skipped, so a test drops a header by giving it as "" in ask's `changed`.
    for (const auto& [name, value] : headers)
      if (!value.empty()) request.headers.set(name, value);
    // Client, address and request are parameters and not captures: parameters live in the
    // coroutine's frame, captures only in the lambda object.
    return loop.run([](http::Client client, http::Address to, http::Request request) -> Task<Answer> {
      http::Response response = co_await client.send(to, std::move(request));
      std::string text = co_await response.body.text();
      co_return Answer{response.status, response.headers, text};
    }(client, {"127.0.0.1", port}, std::move(request)));
  }

  Answer raw(const std::string& method, const std::string& target, const Fields& headers,
             std::string body = "") {
    // Needs a host with a port in it. For a public origin without one, call send, which takes the
    // port itself.
    const auto port = std::uint16_t(std::stoi(host.substr(host.find(':') + 1)));
    return send(port, method, target, headers, std::move(body));
  }

  // As the page does once it is signed in; `changed` replaces some of its headers.
  Answer ask(const std::string& method, const std::string& target, const std::string& body = "",
             const Fields& changed = {}) {
    Fields headers = {{"host", host},
                      {"origin", origin},
                      {"cookie", cookie},
                      {"x-kivo-csrf", csrf},
                      {"content-type", "application/json"}};
    for (const auto& [name, value] : changed) headers[name] = value;
    return raw(method, target, headers, body);
  }

  // ASSERT_EQ only leaves this function, which therefore returns void. The test itself goes on,
  // without a new cookie or csrf.
  void sign_in() {
    const std::string address = server->launch_address("new");
    // "#launch=" has 8 characters, so token is where the token itself begins; it ends at the next
    // '&'.
    const size_t token = address.find("#launch=") + 8;
    login = R"({"launchToken":")" + address.substr(token, address.find('&') - token) + "\"}";
    const Answer answer = ask("POST", "/api/admin/v1/login", login);
    ASSERT_EQ(answer.status, 200) << answer.text;
    csrf = answer.json()["csrf"];
    const std::string set(answer.headers.get("set-cookie"));
    // 28800 seconds are the eight hours for which Auth issues a session.
    EXPECT_NE(set.find("; HttpOnly; SameSite=Strict; Path=/; Max-Age=28800"), set.npos);
    // Only the part before the first semicolon, name and value, is what a browser sends back.
    cookie = set.substr(0, set.find(';'));
  }

  // The operation's document once it has ended.
  Json follow(const Answer& accepted) {
    EXPECT_EQ(accepted.status, 202) << accepted.text;
    const std::string id = accepted.json().value("operationId", "");
    // Asks at once, then every 10 ms, with no limit of its own. A document without a status, such
    // as an error, ends the wait too.
    for (;; std::this_thread::sleep_for(10ms)) {
      const Json document = ask("GET", "/api/admin/v1/operations/" + id).json();
      if (document.value("status", "") != "pending" && document.value("status", "") != "running")
        return document;
    }
  }

  // Members are destroyed in reverse order: client, server and manager go before the loop they run
  // on, and the folder goes after all of them.
  Temporary folder;
  Loops loop{2};
  std::shared_ptr<projects::Manager> manager;
  std::unique_ptr<AdminServer> server;
  http::Client client;
  bool at_login = false;
  std::string origin, host, cookie, csrf, login;
};

}  // namespace kivo::admin
