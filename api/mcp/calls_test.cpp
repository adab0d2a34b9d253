#include "api/mcp/calls.h"

#include <gtest/gtest.h>
#include <signal.h>

#include "common/beside.h"
#include "common/clock.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/http/server.h"
#include "common/ids.h"
#include "common/temporary.h"
#include "common/text.h"

namespace kivo::mcp {
namespace {

using namespace std::chrono_literals;

// Calls of tools that do what a test tells them.
class CallsTest : public testing::Test {
 protected:
  CallsTest() {
    ::signal(SIGPIPE, SIG_IGN);
    files::atomic_write(folder / "key", crypto::random_bytes(32));
    manager =
        loop.run(projects::Manager::open(loop, {folder / "data", beside("stand_in_runtime"),
                                                secrets::open_vault(folder / "vault", folder / "key"), 0}));
    queries.emplace(manager);
    services.emplace(Services{manager, *queries, credentials, branches, requests, "http://pages", {}});
    calls.emplace(*services, toolbox, runner, *journal);
    credentials.transaction([&](auto& database) {
      oauth::Grant grant = {
          .installation = true, .organizations = {}, .scopes = {Scope::feedback, Scope::logs_read}};
      oauth::Issued issued = oauth::issue(database, "test", grant, unix_seconds() + 99);
      connection.caller.credential = issued.credential;
    });
  }
  ~CallsTest() override {
    loop.run(runner.stop(5s));
    loop.run(queries->stop());
    loop.run(manager->shutdown());
  }

  Json call(const std::string& tool, const Json& arguments = Json::object(), Signal gone = {}) {
    return loop.run(calls->call(connection, tool, arguments, {}, gone)).members;
  }
  static Json text(const Json& result) {  // without its marks
    return json::parse(split(result["content"][0]["text"].get_ref<const std::string&>(), '\n').at(2));
  }

  // Of the last call, once that has ended.
  Json entry() {
    while (true) {
      const Json newest = journal->list().at(0);
      if (newest["status"] != "pending" && newest["status"] != "running") return newest;
      std::this_thread::sleep_for(1ms);
    }
  }

  Tool tool(std::string name, std::function<Task<Json>(Call&)> run, Hints hints = {}) {
    return {.name = std::move(name),
            .title = "",
            .group = "feedback",
            .scope = Scope::feedback,
            .hints = hints,
            .description = "",
            .project = "",
            .input = schema::object({{"operation_id?", schema::uuid()}, {"secret?", schema::text()}}),
            .output = success_schema,
            .run = std::move(run)};
  }

  std::vector<Tool> tools() {
    const auto wait = [this](Call&) -> Task<Json> {
      ++begun;
      co_await go_on.wait();
      co_return success;
    };
    const auto deploy = [this](Call&) -> Task<Json> {
      ++begun;
      co_await go_on.wait();
      co_return Json{{"success", begun == 1}};
    };
    std::vector<Tool> all = {tool("read", wait, reads), tool("change", wait), tool("deploy", deploy),
                             tool("lie",
                                  [](Call&) -> Task<Json> {
                                    co_return Json{{"success", "yes"}};
                                  }),
                             tool("fail", [](Call& call) -> Task<Json> {
                               throw Error("no " + call.text("secret"));
                               co_return Json();
                             })};
    all[2].tracked = true;
    return all;
  }

  void until_begun(int count) {
    while (begun < count) std::this_thread::sleep_for(1ms);
  }

  Temporary folder;
  Loops loop{2};
  std::atomic<int> begun = 0;
  Signal go_on;
  std::shared_ptr<projects::Manager> manager;
  std::optional<studio::Queries> queries;
  oauth::Store credentials{folder / "stores"};
  Branches branches{folder / "stores"};
  SecretRequests requests{folder / "stores"};
  std::shared_ptr<operations::Operations> journal =
      std::make_shared<operations::Operations>(folder / "stores");
  operations::Runner runner{loop, journal};
  std::optional<Services> services;
  Toolbox toolbox{tools()};
  std::optional<Calls> calls;
  Connection connection;
};

TEST_F(CallsTest, SixteenRunAtATime) {
  std::vector<std::thread> callers;
  for (int i = 0; i < 16; ++i)
    callers.emplace_back([&] { EXPECT_TRUE(call("change").contains("structuredContent")); });
  until_begun(16);
  EXPECT_THROW(call("change"), Refusal);
  go_on.raise();
  for (std::thread& caller : callers) caller.join();
  EXPECT_TRUE(call("change").contains("structuredContent"));
}

TEST_F(CallsTest, WhoeverHangsUpStopsOnlyReading) {
  for (const bool reading : {true, false}) {
    Signal gone;
    const int before = begun;
    std::thread caller(
        [&] { EXPECT_TRUE(call(reading ? "read" : "change", Json::object(), gone).contains("isError")); });
    until_begun(before + 1);
    gone.raise();
    caller.join();
    if (!reading) go_on.raise();
    const Json ended = entry();
    EXPECT_EQ(ended["status"], reading ? "failed" : "complete");
    EXPECT_EQ(ended["error"], reading ? Json("Read operation cancelled") : Json());
  }
}

TEST_F(CallsTest, TheJournalKeepsNothingThatPassedThrough) {
  EXPECT_EQ(text(call("fail", {{"secret", "s3cret"}}))["error"], "no s3cret");
  EXPECT_EQ(entry()["error"], "MCP tool failed; details were returned only to its caller");
  EXPECT_EQ(entry().dump().find("s3cret"), std::string::npos);
  EXPECT_EQ(text(call("fail", {{"other", 1}}))["error"],
            "Invalid tool arguments: `other` is unknown; there is operation_id, secret");
  EXPECT_NE(text(call("lie"))["error"].get<std::string>().find("failed contract validation"),
            std::string::npos);
}

TEST_F(CallsTest, ATrackedCallRunsOnce) {
  const Json arguments = {{"operation_id", new_uuid()}};
  Signal gone;
  std::thread caller([&] { EXPECT_EQ(call("deploy", arguments, gone)["structuredContent"], success); });
  until_begun(1);
  gone.raise();
  EXPECT_EQ(text(call("deploy", arguments))["error"],
            "Deployment already accepted; inspect its operation before retrying");
  go_on.raise();
  caller.join();
  entry();
  EXPECT_EQ(call("deploy", arguments)["structuredContent"], success);
  EXPECT_EQ(begun, 1);
  EXPECT_THROW(call("deploy", {{"operation_id", arguments["operation_id"]}, {"secret", "x"}}), Refusal);
}

// After its request was let in, and before the tool has begun.
TEST_F(CallsTest, ARevokedCredentialOpensNothingAnyMore) {
  credentials.transaction([&](auto& database) { oauth::revoke(database, connection.caller.credential.id); });
  EXPECT_EQ(text(call("change"))["error"], "Agent credential expired or revoked");
  EXPECT_THROW(call("deploy"), Refusal);
  EXPECT_EQ(journal->list().size(), 1u);
  EXPECT_EQ(begun, 0);
}

// They reach a server that a test stands in for.
TEST_F(CallsTest, OnlineToolsSendWhatTheyAreGivenAndNoMore) {
  std::string said;
  http::Router router;
  router.on("*", "/{*path}", [&](http::Request& request) -> Task<http::Response> {
    said += request.method + " " + request.target + " " + co_await request.body.text() + "\n";
    if (request.method == "DELETE") {
      http::Response response = http::reply(200, "x");
      response.headers.set("content-range", "*/1");
      co_return response;
    }
    const bool asks = request.path() == "/docs/api/graphql";
    co_return http::reply(200, asks ? R"({"data":{"a":1}})" : R"("0d5c1f3e-8a52-4b0e-9c7d-2f6a3b1e4c55")");
  });
  http::Server server(loop, router);
  http::Listener listener(http::Address{});
  const std::string address = "http://" + listener.address().text();
  server.serve(std::move(listener));

  const auto use = [&](const std::string& name, const Json& arguments) -> Json {
    for (const Tool& tool : all_tools())
      if (tool.name == name) {
        Call call = {*services, connection.caller, arguments, ""};
        try {
          return loop.run(tool.run(call));
        } catch (const Error& error) {
          return error.message();
        }
      }
    return {};
  };
  const Json question = {{"graphql_query", "{ schema }"}};
  EXPECT_EQ(use("search_docs", question), "This installation has no address for documentation");
  services->online = {address + "/docs/api/graphql", address + "/rest/v1/", "key"};
  EXPECT_EQ(use("search_docs", question)["result"]["a"], 1);
  const Json token = use("submit_feedback", {{"feedback", "Nice"}});
  EXPECT_EQ(use("delete_feedback", token)["deleted"], true);
  EXPECT_EQ(
      said,
      "POST /docs/api/graphql {\"query\":\"{ schema }\"}\n"
      "POST /rest/v1/rpc/submit_interfaces_feedback "
      "{\"feedback\":\"Nice\",\"metadata\":{\"client_name\":\"kivo-desktop-client\",\"source\":\"mcp\"},"
      "\"user_agent\":\"kivo-desktop-client/0.11.4\"}\n"
      "DELETE /rest/v1/interfaces_feedback?delete_token=eq.0d5c1f3e-8a52-4b0e-9c7d-2f6a3b1e4c55 \n");
  loop.run(server.stop());
}

}  // namespace
}  // namespace kivo::mcp
