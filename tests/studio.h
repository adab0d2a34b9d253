// The administration with one project that runs, asked as its pages ask.
#pragma once

#include <signal.h>

#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "api/admin/server.h"
#include "api/studio/queries.h"
#include "common/beside.h"
#include "common/crypto.h"
#include "common/files.h"
#include "common/http/client.h"
#include "common/temporary.h"
#include "core/projects/manager.h"

namespace kivo::studio {

using projects::Manager;

// What describes the add-on for edge functions, as the build leaves it.
inline std::filesystem::path function_runtime() { return beside("functions-runtime.json"); }

struct Application {
  Application() {
    ::signal(SIGPIPE, SIG_IGN);  // as the application does
    files::atomic_write(folder / "key", crypto::random_bytes(32));
    files::atomic_write(folder / "index.html", "the administration");
    manager = loop.run(
        Manager::open(loop, {folder / "data", beside("kivo-wasm"),
                             secrets::open_vault(folder / "vault", folder / "key"), 0, function_runtime()}));
    id = loop.run(manager->create({.name = "Shop", .database_password = "it's 100% secret"})).id;
    queries.emplace(manager);
    server = loop.run(admin::AdminServer::start(loop, {.assets = folder,
                                                       .password_hash = {},
                                                       .launch_at_login = {},
                                                       .port = 0,
                                                       .manager = manager,
                                                       .studio_bundle = folder / "no bundle"}));
    host = server->origin().substr(7);
    const std::string link = server->launch_address();
    const auto [status, session] =
        ask("POST", "/api/admin/v1/login", R"({"launchToken":")" + link.substr(link.find('=') + 1) + "\"}");
    csrf = json::parse(session)["csrf"];
  }
  ~Application() {
    loop.run(queries->stop());
    loop.run(server->stop());
    loop.run(manager->shutdown());
    loop.run(server->finish());
  }

  // As a page does.
  using Answer = std::pair<int, std::string>;
  Answer ask(const std::string& method, const std::string& target, const std::string& body = "") {
    return loop.run(send(method, target, body));
  }
  Task<Answer> send(std::string method, std::string target, std::string body) {
    http::Request request = {.method = method, .target = target, .body = std::move(body)};
    request.headers = {{"host", host},
                       {"origin", "http://" + host},
                       {"cookie", cookie},
                       {"x-kivo-csrf", csrf},
                       {"content-type", "application/json"}};
    const auto port = std::uint16_t(std::stoi(host.substr(host.find(':') + 1)));
    http::Response response = co_await client.send({"127.0.0.1", port}, std::move(request));
    if (const auto set = response.headers.find("set-cookie")) cookie = set->substr(0, set->find(';'));
    co_return Answer(response.status, co_await response.body.text());
  }

  // The rows that the SQL gives. What the database refuses is an Error with its code.
  std::string run(const std::string& project, const std::string& sql, Query question) {
    auto found = loop.run(queries->run(project, sql, std::move(question)));
    std::string text = loop.run(found.text.text());
    if (found.record.refused) throw Error(json::parse(text).at("message"), *found.record.refused);
    return text;
  }
  std::string write(const std::string& project, const std::string& sql) {
    return run(project, sql, {.access = Access::write});
  }

  Temporary folder;
  Loops loop{4};
  std::shared_ptr<Manager> manager;
  std::string id;
  std::optional<Queries> queries;
  std::unique_ptr<admin::AdminServer> server;
  http::Client client;
  std::string host, cookie = "none", csrf;
};

}  // namespace kivo::studio
