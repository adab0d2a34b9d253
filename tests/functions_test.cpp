// Edge functions as people use them: over the administration's API, and at the project's own address.
#include "core/projects/functions.h"

#include <gmock/gmock.h>

#include <thread>

#include "tests/studio.h"

namespace kivo::studio {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr, testing::Not, testing::StartsWith;

struct Functions : testing::Test {
  void SetUp() override {
    if (!app.manager->can_run_functions()) GTEST_SKIP() << "this system lets no container start";
  }

  // The operation's end.
  Json follow(const Application::Answer& begun) {
    if (begun.first != 202) return {{"status", std::to_string(begun.first) + " " + begun.second}};
    const std::string id = json::parse(begun.second)["operationId"];
    while (true) {
      const Json operation = json::parse(app.ask("GET", "/api/admin/v1/operations/" + id).second);
      if (operation["status"] != "pending" && operation["status"] != "running") return operation;
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
  }
  Json get(const std::string& path = "") { return json::parse(app.ask("GET", functions + path).second); }

  void install() {
    EXPECT_EQ(app.ask("POST", addon).first, 200);
    while (true) {
      const Json status = json::parse(app.ask("GET", addon).second);
      if (status["state"] == "ready") break;
      ASSERT_NE(status["state"], "failed") << status;
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
  }
  void turn_on(int revision) {
    const Json saved = follow(
        app.ask("PUT", functions + "/settings", json::to_text({{"enabled", true}, {"revision", revision}})));
    ASSERT_EQ(saved["status"], "complete") << saved;
    EXPECT_EQ(get()["ready"], true);
  }

  Json deploy(const std::string& name, const std::string& code, Json more = Json::object()) {
    Json upload = {{"name", name},
                   {"entrypoint_path", "index.ts"},
                   {"files", Json::array({{{"name", "index.ts"}, {"content", code}}})}};
    upload.update(more);
    return follow(app.ask("POST", functions, json::to_text(upload)));
  }

  // As a program that has the anon key.
  std::string call(const std::string& path, const std::string& body = "") {
    const auto details = app.loop.run(app.manager->internal_connections(app.id));
    http::Request request = {
        .method = body.empty() ? "GET" : "POST", .target = "/functions/v1/" + path, .body = body};
    request.headers = {{"host", details.api_url.substr(7)}, {"authorization", "Bearer " + details.anon_key}};
    const auto send = [](http::Client client, http::Address to, http::Request request) -> Task<std::string> {
      http::Response response = co_await client.send(to, std::move(request));
      const std::string text = co_await response.body.text();
      co_return response.status == 200 ? text : std::to_string(response.status) + " " + text;
    };
    return app.loop.run(send(app.client, {"127.0.0.1", app.manager->api_port()}, std::move(request)));
  }

  Application app;
  const std::string addon = "/api/admin/v1/functions/addon",
                    functions = "/api/admin/v1/projects/" + app.id + "/functions";
};

// What functions usually do: streams, background work, imports by name, and their own project's services with
// the caller's token.
const char* const several = R"(
import { greet } from "greetings";
export default { async fetch(request: Request): Promise<Response> {
  const path = new URL(request.url).pathname;
  if (path == "/users") {
    const { headers } = request, url = Deno.env.get("VOVERAZE_URL");
    const rest = await fetch(url + "/rest/v1/films?select=name",
                             { headers: { apikey: Deno.env.get("VOVERAZE_ANON_KEY")!, authorization: headers.get("authorization")! } });
    return new Response(await rest.text());
  }
  if (path == "/drip") return new Response(new ReadableStream({ async start(stream) {
    for (const part of ["one", " two"]) {
      stream.enqueue(new TextEncoder().encode(part));
      await new Promise((done) => setTimeout(done, 20));
    }
    stream.close();
  } }));
  if (path == "/later") EdgeRuntime.waitUntil(new Promise((done) => setTimeout(() => done(console.log("afterwards")), 50)));
  if (path == "/socket") Deno.upgradeWebSocket(request);
  if (path == "/empty") return new Response("");
  if (path == "/a") console.log("x".repeat(2700), Deno.env.get("VOVERAZE_SERVICE_ROLE_KEY"));
  return new Response(greet(path) + " " + Deno.env.get("GREETING"));
} };)";

TEST_F(Functions, AreDeployedCalledReplacedAndDeleted) {
  EXPECT_THAT(call("hello"), HasSubstr("edge_functions_unavailable"));
  EXPECT_THAT(deploy("hello", "1")["errorCode"], "addon_required");
  install();
  turn_on(0);
  const Json made = deploy("hello", "Deno.serve(async (r) => new Response('hello ' + await r.text()))");
  ASSERT_EQ(made["status"], "complete") << made << get("/logs");
  EXPECT_EQ(call("hello", "you"), "hello you");

  // Another version, only for who knows the one that it replaces
  EXPECT_EQ(deploy("hello", "late")["errorCode"], "revision_conflict");
  const Json files = Json::array(
      {{{"name", "index.ts"}, {"content", several}},
       {{"name", "lib/greet.ts"}, {"content", "export const greet = (who: string) => 'hi ' + who;"}},
       {{"name", "lib/map.json"}, {"content", R"({"imports":{"greetings":"./greet.ts"}})"}}});
  const std::string old_hash = get("/hello")["sourceHash"];
  const Json replaced = deploy(
      "hello", "", {{"files", files}, {"import_map_path", "lib/map.json"}, {"expectedSourceHash", old_hash}});
  ASSERT_EQ(replaced["status"], "complete") << replaced << get("/logs");
  EXPECT_EQ(replaced["result"]["version"], 2);
  EXPECT_EQ(replaced["result"]["id"], made["result"]["id"]);
  const std::uint64_t revision = get("/secrets")["revision"];
  EXPECT_EQ(follow(app.ask(
                "PUT", functions + "/secrets",
                json::to_text(
                    {{"name", "GREETING"}, {"value", "hello"}, {"expectedRevision", revision}})))["status"],
            "complete");
  EXPECT_EQ(get("/secrets")["names"], Json::array({"GREETING"}));
  EXPECT_EQ(call("hello/a"), "hi /a hello");
  EXPECT_EQ(call("hello/drip"), "one two");
  EXPECT_EQ(call("hello/empty"), "");
  EXPECT_EQ(call("hello/later"), "hi /later hello");
  EXPECT_EQ(call("hello/socket"), R"(500 {"error":"function_execution_failed"})");
  app.write(app.id,
            "create table films as select 'Metropolis' as name; grant select on films to anon; "
            "notify pgrst, 'reload schema'");
  EXPECT_EQ(call("hello/users"), R"([{"name":"Metropolis"}])");
  for (const char* line :
       {"compute[hello]: afterwards", "WebSockets are not supported by local Edge Functions"})
    while (json::to_text(get("/logs?slug=hello")).find(line) == std::string::npos)
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
  const std::string printed = json::to_text(get("/logs?slug=hello"));
  EXPECT_THAT(printed, HasSubstr("[redacted]"));
  EXPECT_THAT(printed, Not(HasSubstr("eyJhbG")));  // as keys begin

  // One that fails leaves everything as it is, and nothing behind.
  const std::string hash = get("/hello")["sourceHash"];
  for (const char* broken :
       {"throw new Error('no')", "import 'https://127.0.0.1:1/nowhere.ts'", "export const a = 1"}) {
    const Json failed = deploy("hello", broken, {{"expectedSourceHash", hash}});
    EXPECT_EQ(failed["status"], "failed") << failed;
    EXPECT_EQ(call("hello/a"), "hi /a hello") << broken;
  }
  EXPECT_EQ(deploy("hello", "const a = = 1")["error"], "SyntaxError: Expression expected at index.ts:1:11");
  EXPECT_EQ(std::distance(fs::directory_iterator(app.manager->functions(app.id).folder()), {}), 3);
  EXPECT_TRUE(fs::is_empty(app.folder / "data/function-preparations"));

  EXPECT_EQ(follow(app.ask("DELETE", functions + "/hello",
                           json::to_text({{"expectedSourceHash", hash}})))["status"],
            "complete");
  EXPECT_THAT(call("hello"), HasSubstr("function_not_found"));
  EXPECT_EQ(std::distance(fs::directory_iterator(app.manager->functions(app.id).folder()), {}), 2);

  // A runtime that comes while the project runs is there for its next start.
  app.loop.run(app.manager->stop(app.id));
  EXPECT_EQ(app.ask("DELETE", addon).first, 200);
  app.loop.run(app.manager->start(app.id));
  install();
  EXPECT_EQ(get()["ready"], false);
  turn_on(1);
}

}  // namespace
}  // namespace kivo::studio
