// Assistants as they meet the application: over HTTP, with what a person allowed them in the pages.
#include <thread>

#include "api/admin/fixture.h"
#include "api/mcp/protocol.h"
#include "common/http/url.h"
#include "common/ids.h"
#include "common/text.h"
#include "core/records/rules.h"

namespace kivo::admin {
namespace {

using testing::Test;

const std::string api_path = "/api/admin/v1/mcp";
// The revision that names itself in headers and in _meta, in contrast to the one that begins with
// initialize.
const std::string modern = std::string(mcp::modern_revision);

// Counts from zero up to feedback, so the enumeration must have no gaps and feedback must stay its
// last value. A scope added before it is covered without a change here.
Json all_scopes() {
  Json scopes = Json::array();
  for (int scope = 0; scope <= int(oauth::Scope::feedback); ++scope)
    scopes.push_back(record::to_json(oauth::Scope(scope)));
  return scopes;
}

// A grant for the whole installation: the list of projects stays empty because the flag covers
// them all. The scopes can be narrowed.
Json installation(Json scopes = all_scopes()) {
  return {{"projects", Json::array()}, {"installation", true}, {"scopes", std::move(scopes)}};
}

// A grant for the named projects alone, with every scope, so that a refusal can only come from the
// choice of projects.
Json only(std::vector<std::string> projects) {
  return {{"projects", std::move(projects)}, {"installation", false}, {"scopes", all_scopes()}};
}

// The least that a schema admits.
Json sample(const Json& schema) {
  // Alternatives and fixed values are looked at before the type, since such a schema may have
  // none. The first choice is as good as the others.
  if (schema.contains("anyOf")) return sample(schema["anyOf"][0]);
  if (schema.contains("enum")) return schema["enum"][0];
  // A type may be a list such as ["string", "null"], of which the first counts. Without a type the
  // name is "null", which matches no branch and ends as a string.
  const Json type = schema.value("type", Json("null"));
  const std::string name = type.is_array() ? type[0] : type;
  if (name == "object") {
    Json object = Json::object();
    // Optional members are left out. An object that requires only project_id becomes one with that
    // single member, filled by the same rules.
    for (const std::string member : schema.value("required", Json::array()))
      object[member] = sample(schema["properties"][member]);
    return object;
  }
  if (name == "array") return Json::array();
  if (name == "boolean") return false;
  // The minimum where there is one, otherwise zero: a schema with minimum 1 gets 1.
  if (name == "integer" || name == "number") return schema.value("minimum", 0);
  // A pattern that begins like a UUID gets a fresh one, so it names nothing that exists. Any other
  // pattern gets 64 times the letter a, and a string without a pattern gets "x".
  if (schema.value("pattern", "").starts_with("^[a-f0-9]{8}-")) return new_uuid();
  if (schema.contains("pattern")) return std::string(64, 'a');
  return "x";
}

// Begins every test signed in and with the assistants' server on a port of its own. There are two
// servers to talk to: ask() goes to the administration as the person, while post(), request(),
// call() and tools() go to the assistants' server with a token.
class AssistantsTest : public AdminTest {
 protected:
  AssistantsTest() {
    sign_in();
    switch_on();
  }

  // Takes a new port at each call, so a second call moves the running server. place follows only
  // after the change has gone through.
  void switch_on() {
    port = http::lasting_port();
    change(true);
    place = "127.0.0.1:" + std::to_string(port);
  }

  // Leaves the port alone, so false and then true restarts the server at the same address. It
  // returns nothing because ASSERT_EQ may only stand in a function without a result.
  void change(bool enabled) {
    const Answer done =
        ask("PUT", api_path, json::to_text({{"enabled", enabled}, {"port", port}, {"onlineDocs", true}}));
    ASSERT_EQ(done.status, 200) << done.text;
  }

  // The project isn't started. Its identifier exists only once the operation is through, which is
  // why the answer has to be followed.
  std::string new_project() {
    return follow(
        ask("POST", "/api/admin/v1/projects",
            R"({"name":"Shop","databasePassword":"a long enough password","start":false})"))["result"]["id"];
  }

  // A credential that a person makes by hand: its token.
  std::string issue(const Json& grant) {
    const Answer issued =
        ask("POST", api_path + "/credentials",
            json::to_text({{"label", "test"}, {"grant", grant}, {"expiresAt", unix_seconds() + 999}}));
    // The token is valid for 999 seconds from now. The identifier goes into credential, where each
    // further call replaces it, so a test that revokes by that field hits the credential issued
    // last.
    EXPECT_EQ(issued.status, 200) << issued.text;
    credential = issued.json()["credential"]["id"];
    return issued.json()["token"];
  }

  Answer post(const std::string& token, const Json& message, const Fields& changed = {},
              const std::string& target = "/mcp") {
    Fields headers = {{"host", place},
                      {"authorization", "Bearer " + token},
                      {"content-type", "application/json"},
                      {"accept", "application/json, text/event-stream"}};
    // A changed header replaces the default of the same name; the others are still sent. A case
    // can thus differ from a good request in one point.
    for (const auto& [name, value] : changed) headers[name] = value;
    return send(port, "POST", target, headers, json::to_text(message));
  }

  // Gives the whole JSON-RPC answer, so that callers can look at either result or error. Any HTTP
  // status but 200 fails the test and gives null.
  Json request(const std::string& token, const std::string& method, const Json& params = Json::object(),
               const std::string& target = "/mcp") {
    const Answer answer =
        post(token, {{"jsonrpc", "2.0"}, {"id", 1}, {"method", method}, {"params", params}}, {}, target);
    EXPECT_EQ(answer.status, 200) << answer.text;
    return answer.status == 200 ? answer.json() : Json();
  }

  // What went wrong, or "" and the value in `found`.
  std::string call(const std::string& token, const std::string& tool, const Json& arguments = Json::object(),
                   const std::string& target = "/mcp") {
    const Json answer = request(token, "tools/call", {{"name", tool}, {"arguments", arguments}}, target);
    // An error of the protocol, for a tool that the connection doesn't have or for bad arguments,
    // carries its message here. A tool that ran and failed answers with a result marked isError
    // instead.
    if (answer.contains("error")) return answer["error"]["message"];
    const Json& result = answer["result"];
    if (result.value("isError", false))
      return json::parse(
          split(result["content"][0]["text"].get_ref<const std::string&>(), '\n').at(2))["error"];
    // Set on success alone. After a failed call found still holds the value of the last good one,
    // on which some tests rely.
    found = result["structuredContent"];
    return "";
  }

  // The target matters as much as the token: its query can narrow what the connection offers.
  std::set<std::string> tools(const std::string& token, const std::string& target = "/mcp") {
    std::set<std::string> names;
    const Json answer = request(token, "tools/list", Json::object(), target);
    for (const Json& tool : answer["result"]["tools"]) names.insert(tool["name"]);
    return names;
  }

  std::uint16_t port = 0;
  std::string place;  // where assistants connect
  std::string credential;
  Json found;
};

// ------------------------------------------------------------------------------------- The server

TEST_F(AssistantsTest, MovesWithItsSettings) {
  const std::string token = issue(installation());
  EXPECT_EQ(ask("GET", api_path).json()["url"], "http://" + place + "/mcp");
  EXPECT_FALSE(tools(token).contains("search_docs"));  // which this installation has no address for
  http::Listener taken(http::Address{});
  // Hides the fixture's change() and sends only what is asked for, without an assertion, since
  // most of these requests have to fail. Members in more are added or take the place of those
  // above.
  const auto change = [&](std::uint16_t to, const Json& more = Json::object()) {
    Json settings = {{"enabled", true}, {"port", to}};
    settings.update(more);
    return ask("PUT", api_path, json::to_text(settings));
  };
  // Three ports that can't be used: one in use by another listener, zero, and the one at which
  // this application serves its projects.
  EXPECT_EQ(change(taken.address().port).error(), "Cannot bind MCP port");
  EXPECT_EQ(change(0).error(), "Choose an unused MCP port");
  EXPECT_EQ(change(manager->api_port()).error(), "Choose an unused MCP port");
  for (const char* origin :
       {"https://Example.com", "https://example.com/", "https://example.com:443", "http://example.com"})
    EXPECT_EQ(change(port, {{"publicOrigin", origin}}).error(),
              "Remote MCP origin requires a canonical HTTPS origin");
  EXPECT_EQ(change(port, {{"other", 1}}).status, 422);
  // None of the refused changes may have stopped or moved the running server.
  EXPECT_EQ(request(token, "ping")["result"], Json::object());  // still there

  // Remembered before switch_on() replaces it, to see whether the server lets go of the port that
  // it has left.
  const std::uint16_t before = port;
  switch_on();
  EXPECT_EQ(request(token, "ping")["result"], Json::object());
  const auto is_free = [&] {
    try {
      // A temporary listener that is closed again at once, so the attempt itself doesn't keep the
      // port.
      http::Listener({"127.0.0.1", before});
      return true;
    } catch (const Error&) {
      return false;
    }
  };
  // The old port may stay in use for a moment after the move, so this waits for up to 100 times
  // 100 ms, ten seconds.
  for (int i = 0; i < 100 && !is_free(); ++i) std::this_thread::sleep_for(100ms);
  EXPECT_TRUE(is_free());  // once what was asked there has ended
  EXPECT_EQ(ask("PUT", api_path, json::to_text({{"enabled", false}, {"port", port}})).json()["url"], nullptr);
  // Switching off and on again at the same port must work without waiting.
  EXPECT_EQ(change(port).status, 200);  // at once
  EXPECT_EQ(request(token, "ping")["result"], Json::object());
}

TEST_F(AssistantsTest, ComesLikeMetricsOnceItsPortIsFree) {
  const std::string token = issue(installation()), settings = "/api/admin/v1/settings";
  const Json metrics = {{"enabled", true}, {"port", http::lasting_port()}};
  EXPECT_EQ(ask("PATCH", settings, json::to_text({{"metrics", metrics}})).status, 200);
  // Compared after the restart: a server that can't bind its port must report an error without
  // losing its settings.
  const Json kept = ask("GET", api_path).json()["settings"];
  loop.run(server->stop());
  loop.run(server->finish());
  // Only possible after finish(), when the old server has let go of both ports, and needed before
  // open(), so that the new one finds them taken.
  http::Listener taken({"127.0.0.1", port}), other({"127.0.0.1", metrics["port"]});
  open();
  sign_in();
  const auto errors = [&] {
    return Json{ask("GET", api_path).json()["error"], ask("GET", settings).json()["metrics"]["error"]};
  };
  // The application starts in spite of both failures and tells each one where its settings are
  // shown. Metrics still count as enabled.
  EXPECT_EQ(errors(), Json({"Cannot bind MCP port", "Cannot bind metrics port"}));
  EXPECT_EQ(ask("GET", api_path).json()["settings"], kept);
  EXPECT_EQ(ask("GET", settings).json()["metrics"]["enabled"], true);
  taken.release().reset();
  other.release().reset();
  // Only GET requests are sent here, so the servers have to try their ports again by themselves.
  // The loop ends when both errors are null, or after ten seconds.
  for (int i = 0; i < 100 && errors() != Json({nullptr, nullptr}); ++i) std::this_thread::sleep_for(100ms);
  EXPECT_EQ(errors(), Json({nullptr, nullptr}));
  // The token was issued before the restart, so credentials outlast it.
  EXPECT_EQ(request(token, "ping")["result"], Json::object());
}

TEST_F(AssistantsTest, LetsNoWebPageIn) {
  const std::string token = issue(installation());
  const Json ping = {{"jsonrpc", "2.0"}, {"id", 1}, {"method", "ping"}};
  struct {
    Fields changed;
    std::string target;
    int status;
  } cases[] = {{{}, "/mcp", 200},
               {{{"origin", "http://" + place}}, "/mcp", 200},
               {{{"origin", "http://localhost:" + std::to_string(port)}}, "/mcp", 403},
               {{{"host", "localhost:" + std::to_string(port)}}, "/mcp", 421},
               {{}, "http://evil.example/mcp", 403},
               {{{"authorization", ""}}, "/mcp", 401},
               {{{"authorization", "Bearer " + token.substr(0, 79) + "!"}}, "/mcp", 401},
               {{}, "/mcp/" + std::string(32, 'a'), 401},
               {{}, "/mcp/x", 404},
               {{}, "/mcp?__protocol=x", 400},
               {{}, "/mcp?read_only=true&read_only=false", 400},
               {{}, "/mcp?features=", 400},
               {{{"content-type", "text/plain"}}, "/mcp", 415}};
  for (const auto& [changed, target, status] : cases)
    EXPECT_EQ(post(token, ping, changed, target).status, status) << target;
  EXPECT_EQ(send(port, "GET", "/mcp", {{"host", place}, {"authorization", "Bearer " + token}}).status, 405);
  // Revoking works at once: the token that opened the first case is worth nothing for the next
  // request.
  EXPECT_EQ(ask("DELETE", api_path + "/credentials/" + credential).status, 204);
  EXPECT_EQ(post(token, ping).status, 401);
}

TEST_F(AssistantsTest, SpeaksBothRevisions) {
  const std::string token = issue(installation());
  const Json hello = request(token, "initialize", {{"protocolVersion", "2025-11-25"}})["result"];
  EXPECT_EQ(hello["protocolVersion"], "2025-11-25");
  EXPECT_EQ(hello["serverInfo"]["name"], "kivo-desktop-client");
  // A revision that the server doesn't know is answered with the one that it does speak, and the
  // client decides whether to go on.
  EXPECT_EQ(request(token, "initialize", {{"protocolVersion", "1999"}})["result"]["protocolVersion"],
            "2025-11-25");
  // The JSON-RPC code for a method that doesn't exist.
  EXPECT_EQ(request(token, "resources/list")["error"]["code"], -32601);
  // A message without an id is a notification, so it gets 202 and no result.
  EXPECT_EQ(post(token, {{"jsonrpc", "2.0"}, {"method", "notifications/initialized"}}).status, 202);

  // The newer revision has no initialize: each request says in _meta which revision it speaks and
  // what the client can do.
  const Json meta = {{"io.modelcontextprotocol/protocolVersion", modern},
                     {"io.modelcontextprotocol/clientCapabilities", Json::object()}};
  // Sends headers that repeat the revision and the method of the body, as the server demands. A
  // case can replace a header, or bring its own _meta, which then isn't filled in.
  const auto ask_modern = [&](const std::string& method, Json params, const Fields& changed) {
    Fields headers = {{"mcp-protocol-version", modern}, {"mcp-method", method}};
    for (const auto& [name, value] : changed) headers[name] = value;
    if (!params.contains("_meta")) params["_meta"] = meta;
    return post(token, {{"jsonrpc", "2.0"}, {"id", "a"}, {"method", method}, {"params", params}}, headers);
  };
  // The empty braces make params null, which becomes an object as soon as _meta is set.
  const Json discovered = ask_modern("server/discover", {}, {}).json()["result"];
  EXPECT_EQ(discovered["supportedVersions"][0], modern);
  EXPECT_EQ(discovered["resultType"], "complete");
  const Json list = ask_modern("tools/list", {}, {}).json()["result"];
  EXPECT_EQ(list["cacheScope"], "private");
  EXPECT_GT(list["tools"].size(), 5u);

  const Json tool = {{"name", "list_organizations"}};
  // Headers and body have to agree. Another tool's name, a missing name, another method or another
  // revision in the header gives -32020, and so does a body whose _meta names no revision. A
  // revision that the server doesn't know gives -32022. Code 0 stands for success.
  struct {
    const char* method;
    Json params;
    Fields changed;
    int status, code;
  } cases[] = {
      {"tools/call", tool, {{"mcp-name", "list_organizations"}}, 200, 0},
      {"tools/call", tool, {{"mcp-name", "=?base64?bGlzdF9vcmdhbml6YXRpb25z?="}}, 200, 0},
      {"tools/call", tool, {{"mcp-name", "list_projects"}}, 400, -32020},
      {"tools/call", tool, {}, 400, -32020},
      {"tools/list", {}, {{"mcp-method", "tools/call"}}, 400, -32020},
      {"tools/list", {}, {{"mcp-protocol-version", "2025-11-25"}}, 400, -32020},
      {"tools/list", {{"_meta", Json::object()}}, {}, 400, -32020},
      {"tools/list", {{"_meta", Json::object()}}, {{"mcp-protocol-version", "1900-01-01"}}, 400, -32022},
      {"ping", {}, {}, 404, -32601}};
  for (const auto& [method, params, changed, status, code] : cases) {
    const Answer answer = ask_modern(method, params, changed);
    EXPECT_EQ(answer.status, status) << answer.text;
    // Without an error the pointer finds nothing and the default 0 is compared.
    EXPECT_EQ(answer.json().value("/error/code"_json_pointer, 0), code) << answer.text;
  }
}

// --------------------------------------------------------------------------------- What is allowed

// All of them, those to come included.
TEST_F(AssistantsTest, EachToolGoesAsFarAsItsCredential) {
  // The credentials below reach everything, two projects and one project. The third project
  // belongs to neither of the narrower ones.
  const std::string mine = new_project(), also = new_project(), foreign = new_project();
  const std::string everything = issue(installation()), two = issue(only({mine, also})),
                    one = issue(only({mine}));
  const std::set<std::string> all = tools(everything);
  const std::string read_only = "/mcp?read_only=true";
  // Goes through the server's own list, so a new tool is tested as soon as it exists. Tools that
  // this installation doesn't offer even to the widest credential are skipped.
  for (const mcp::Tool& tool : mcp::all_tools()) {
    if (!all.contains(tool.name)) continue;
    SCOPED_TRACE(tool.name);
    const std::string unavailable = "Tool is unavailable for this connection";

    // Every scope but the tool's own and project_lifecycle. The tool must then be missing from the
    // list, and calling it by name must fail just the same.
    Json scopes = Json::array();
    for (const Json& scope : all_scopes())
      if (scope != record::to_json(tool.scope) && scope != "project_lifecycle") scopes.push_back(scope);
    const std::string without = issue(installation(scopes));
    EXPECT_FALSE(tools(without).contains(tool.name));
    EXPECT_EQ(call(without, tool.name), unavailable);
    // The query can take rights away from the widest credential: a tool that does more than read
    // is gone under read_only.
    if (!oauth::only_reads(tool.scope)) {
      EXPECT_EQ(call(everything, tool.name, Json::object(), read_only), unavailable);
    }

    Json arguments = sample(tool.input);
    // These tools concern the installation, so a credential for projects doesn't get them. There
    // is no project to try out after that.
    if (tool.group == "account") {
      EXPECT_EQ(call(one, tool.name, arguments), unavailable);
      continue;
    }
    // With a single project the tool takes no project_id, so naming one is an error in the
    // arguments, whatever it names.
    EXPECT_EQ(call(one, tool.name, {{"project_id", foreign}}).substr(0, 22), "Invalid tool arguments");
    // Such a tool finds its project through the branch. A branch outside the grant is answered
    // like one that doesn't exist.
    if (arguments.contains("branch_id")) {
      EXPECT_EQ(call(two, tool.name, {{"branch_id", foreign}}).substr(0, 16), "Branch not found");
      continue;
    }
    // Everything else comes from sample() and fits the schema, so the refusal can only be about
    // the project.
    arguments["project_id"] = foreign;
    EXPECT_EQ(call(two, tool.name, arguments), "Project is outside the agent grant");
    // The address can choose a project too, and it is held to the same grant. The body is empty,
    // so the refusal comes before any message is read.
    EXPECT_EQ(post(one, {}, {}, "/mcp?project_ref=" + foreign).json()["error"],
              "Project is outside the agent grant");
  }
}

TEST_F(AssistantsTest, KeepsProjectsAndOrganizations) {
  const std::string token = issue(installation());
  EXPECT_EQ(call(token, "list_organizations"), "");
  const std::string organization = found["organizations"][0]["id"];
  // An identifier with one digit too many, which no organization has.
  EXPECT_EQ(call(token, "get_organization", {{"id", "0" + organization}}), "Organization not found");
  // The answer of get_cost has to be handed to confirm_cost unchanged, which gives the
  // confirmation that create_project asks for.
  EXPECT_EQ(call(token, "get_cost", {{"type", "project"}, {"organization_id", organization}}), "");
  Json cost = found;
  EXPECT_EQ(call(token, "confirm_cost", cost), "");
  const std::string confirmation = found["confirmation_id"];
  // Equal in value but not the same JSON: 0.0 isn't the integer 0 that get_cost gave, and the
  // refusal shows what was expected.
  cost["amount"] = 0.0;
  EXPECT_EQ(call(token, "confirm_cost", cost),
            "Local hosting cost is zero; confirm exactly what get_cost gives: "
            R"({"amount":0,"recurrence":"monthly","type":"project"})");

  Json project = {
      {"name", "Blog"}, {"region", "local"}, {"organization_id", organization}, {"confirm_cost_id", "x"}};
  // Tried first with a made-up confirmation. The same arguments with the real one then make the
  // project, so nothing else was wrong with them.
  EXPECT_EQ(call(token, "create_project", project).substr(0, 32), "Cost confirmation does not match");
  project["confirm_cost_id"] = confirmation;
  EXPECT_EQ(call(token, "create_project", project), "");
  EXPECT_EQ(found["status"], "ACTIVE_HEALTHY");
  const std::string id = found["id"];
  EXPECT_EQ(call(token, "get_storage_config", {{"project_id", id}}), "");
  // The whole configuration is sent back with one value changed. storage keeps it for the rest of
  // the test, where it repairs the damaged file.
  Json storage = {{"project_id", id}, {"config", found}};
  storage["config"]["fileSizeLimit"] = 5;
  EXPECT_EQ(call(token, "update_storage_config", storage), "");
  EXPECT_EQ(call(token, "get_storage_config", {{"project_id", id}}), "");
  EXPECT_EQ(found["fileSizeLimit"], 5);
  EXPECT_EQ(call(token, "delete_edge_function_secret",
                 {{"project_id", id}, {"name", "MISSPELT"}, {"expected_revision", 0}}),
            "Tool is unavailable for this connection");  // this runtime runs no functions
  // Overwrites the project's storage settings behind the application's back with text that can't
  // be read as settings.
  const auto damage = [&] {
    files::atomic_write(
        manager->installation()->registry.project_directory(id) / "studio" / "storage-settings.json",
        "damaged");
  };
  damage();
  // An update replaces the whole file, so it works although the old content is unreadable.
  EXPECT_EQ(call(token, "update_storage_config", storage), "");
  EXPECT_EQ(call(token, "pause_project", {{"project_id", id}}), "");
  EXPECT_EQ(call(token, "get_project", {{"id", id}}), "");
  EXPECT_EQ(found["status"], "INACTIVE");
  // A paused project has nothing running that could list its buckets, and the assistant is told
  // so.
  EXPECT_EQ(call(token, "list_storage_buckets", {{"project_id", id}}), mcp::stands_still);
  damage();
  // The project doesn't start with settings that can't be read. An update puts them right even
  // while the project is paused.
  EXPECT_TRUE(call(token, "restore_project", {{"project_id", id}}).starts_with("Invalid storage settings"));
  EXPECT_EQ(call(token, "update_storage_config", storage), "");
  EXPECT_EQ(call(issue(only({id})), "get_storage_config"), "");  // the only project needs no name
}

TEST_F(AssistantsTest, ReadsLogsInPortionsThatAModelCanTake) {
  const std::string project = new_project(), token = issue(only({project}));
  // Writes into the logs directly, so no function has to run. The function's name stands both in
  // the line and in its labels.
  const auto print = [&](const std::string& function, const std::string& line) {
    manager->installation()->telemetry->logs().record(
        project, "functions", "compute[" + function + "]: " + line, {{"function", function}});
  };
  // 50 lines of 3,000 characters make 150,000, more than one answer may hold.
  for (int i = 0; i < 50; ++i) print("old", std::string(3000, 'x'));
  // The lines of the two functions alternate, so the indented ones don't directly follow the error
  // to which they belong.
  for (const char* line : {"Error: no key", "    at first", "    at second"}) {
    print("one", line);
    print("two", "busy");
  }
  EXPECT_EQ(call(token, "get_logs", {{"service", "edge-function"}}), "");
  const Json newest = found["result"]["result"];
  // The newest come first: three times "busy", then at index 3 the error with its two indented
  // lines joined to it. Lines are joined within a function, across those of another.
  EXPECT_EQ(newest[3]["event_message"], "compute[one]: Error: no key\n    at first\n    at second");
  EXPECT_LT(newest.size(), 30u);
  // The notice tells the assistant how to get older lines. The time in it, up to the next comma,
  // becomes the end of the second request.
  const std::string notice = found["result"]["notice"], before = "iso_timestamp_end to ";
  const std::string last = notice.substr(notice.find(before) + before.size());
  EXPECT_EQ(call(token, "get_logs",
                 {{"service", "edge-function"}, {"iso_timestamp_end", last.substr(0, last.find(','))}}),
            "");
  // At most 29 entries were in the first answer, so at least 21 of the 50 old lines are left for
  // this one.
  EXPECT_GE(found["result"]["result"].size(), 20u);
}

TEST_F(AssistantsTest, ANotebookIsAPageWithoutLife) {
  const std::string token = issue(only({new_project()}));
  // Closes the element in which the page shows notebooks and adds a script, which must come out as
  // text.
  const Json cell = {{"type", "markdown"}, {"text", "</pre><script>alert(1)</script>"}};
  EXPECT_EQ(call(token, "create_notebook", {{"name", " A "}, {"content", {{"cells", Json::array({cell})}}}}),
            "");
  // One cell lacks members that its type requires, the other has a type that doesn't exist. Each
  // message names the cell by its position, so the assistant can correct it.
  const Json unfinished = {{"type", "database"}}, unknown = {{"type", "x"}, {"sql", ""}};
  EXPECT_EQ(call(token, "create_notebook",
                 {{"name", "B"}, {"content", {{"cells", Json::array({cell, unfinished})}}}}),
            "Invalid tool arguments: `content.cells[1].sql`, `content.cells[1].row_limit` are missing");
  EXPECT_EQ(
      call(token, "create_notebook", {{"name", "B"}, {"content", {{"cells", Json::array({unknown})}}}}),
      "Invalid tool arguments: `content.cells[0]` is of no known type; there is {\"type\":\"markdown\"}, "
      "{\"type\":\"database\"}, {\"type\":\"log\"}");
  // The two failed calls left found alone, so this is still the first notebook. The address is
  // copied because deleting replaces found.
  const std::string address = found["url"];
  // The address is complete, and ask() wants only what follows the origin.
  const Answer page = ask("GET", address.substr(origin.size()));
  EXPECT_EQ(page.headers.get("content-type"), "text/html; charset=utf-8");
  EXPECT_NE(page.text.find("&lt;/pre&gt;&lt;script&gt;"), std::string::npos);
  EXPECT_EQ(page.text.find("<script>"), std::string::npos);
  // Without the cookie a request by a script gets 401. The same one as a navigation is sent to the
  // sign-in, which leads back to the notebook afterwards.
  Fields stranger = {{"cookie", ""}};
  EXPECT_EQ(ask("GET", address.substr(origin.size()), "", stranger).status, 401);
  stranger["sec-fetch-dest"] = "document";
  EXPECT_EQ(ask("GET", address.substr(origin.size()), "", stranger).headers.get("location"),
            "/sign-in?returnTo=" + http::form_encode(address.substr(origin.size())));
  EXPECT_EQ(call(token, "delete_notebook", {{"notebook_id", found["id"]}}), "");
  EXPECT_EQ(ask("GET", address.substr(origin.size())).error(), "Notebook not found");
}

// ----------------------------------------------------------------------------------------- Sign-in

class SignInTest : public AssistantsTest {
 protected:
  // Sets up a connection as the person would and registers a program for it, so that each test can
  // begin with authorize().
  SignInTest() {
    const Answer made = ask("POST", api_path + "/setup",
                            json::to_text({{"label", "My assistant"},
                                           {"grant", installation()},
                                           {"features", Json::array({"account", "storage"})}}));
    EXPECT_EQ(made.status, 200) << made.text;
    // The connection's full address, which the program has to name in every step of the sign-in.
    resource = made.json()["url"];
    client = register_client("http://127.0.0.1:9/callback?a=1");
  }

  Answer form(const std::string& path, const Fields& fields) {
    std::string body;
    // An empty value leaves the field out altogether, which is how a test says that a parameter is
    // missing.
    for (const auto& [name, value] : fields)
      if (!value.empty()) body += (body.empty() ? "" : "&") + name + "=" + http::form_encode(value);
    // Authorizing is a navigation with its fields in the query; the other steps send them as a
    // form in the body.
    if (path == "/oauth/authorize") return send(port, "GET", path + "?" + body, {{"host", place}});
    return send(port, "POST", path, {{"host", place}, {"content-type", "application/x-www-form-urlencoded"}},
                body);
  }

  std::string register_client(const std::string& redirect) {
    const Answer answer =
        send(port, "POST", "/oauth/register", {{"host", place}, {"content-type", "application/json"}},
             json::to_text(
                 {{"client_name", "Robot"}, {"redirect_uris", Json::array({redirect})}, {"scope", "x"}}));
    // An empty identifier means that the registration was refused, so tests can tell by the result
    // alone.
    return answer.status == 201 ? answer.json()["client_id"] : Json("");
  }

  // The pending request's identifier, or "".
  std::string authorize(const Fields& changed = {}) {
    // A complete request, of which a case replaces single fields. The challenge is the SHA-256 of
    // the verifier, and only whoever sends the verifier itself in exchange() gets tokens for the
    // code. The state holds a blank to show that it comes back encoded.
    Fields fields = {{"client_id", client},
                     {"redirect_uri", "http://127.0.0.1:9/callback?a=1"},
                     {"response_type", "code"},
                     {"code_challenge", crypto::to_base64url(crypto::sha256(verifier))},
                     {"code_challenge_method", "S256"},
                     {"resource", resource},
                     {"state", "a b"}};
    for (const auto& [name, value] : changed) fields[name] = value;
    const Answer answer = form("/oauth/authorize", fields);
    const std::string location(answer.headers.get("location")), page = origin + "/recovery?mcpAuthorize=";
    // A good request leads to the administration's page, with its identifier at the end. Anything
    // else, an error page or a redirect elsewhere, counts as refused.
    if (!location.starts_with(page)) return "";
    return location.substr(page.size());
  }

  // Plays the person who agrees, and takes the code out of the address. The registered address
  // already has a query, so the code is added to it with "&" and a=1 stays.
  std::string allow(const std::string& pending) {
    const Answer answer = ask("POST", api_path + "/consent/" + pending, R"({"approve":true})");
    EXPECT_EQ(answer.status, 200) << answer.text;
    const std::string redirect = answer.json()["redirect"];
    EXPECT_TRUE(redirect.starts_with("http://127.0.0.1:9/callback?a=1&code=")) << redirect;
    EXPECT_TRUE(redirect.ends_with("&state=a+b&iss=http%3A%2F%2F127.0.0.1%3A" + std::to_string(port)))
        << redirect;
    return *http::form_value(redirect.substr(redirect.find('?') + 1), "code");
  }

  Answer exchange(const std::string& code, const Fields& changed = {}) {
    // Repeats the client, resource and redirect address of authorize(), since the code is valid
    // only together with them.
    Fields fields = {{"grant_type", "authorization_code"},
                     {"client_id", client},
                     {"resource", resource},
                     {"redirect_uri", "http://127.0.0.1:9/callback?a=1"},
                     {"code", code},
                     {"code_verifier", verifier}};
    for (const auto& [name, value] : changed) fields[name] = value;
    return form("/oauth/token", fields);
  }

  Answer refresh(const Json& tokens, const Fields& changed = {}) {
    // Only the refresh token is taken from the earlier answer; the access token isn't needed and
    // may have ended.
    Fields fields = {{"grant_type", "refresh_token"},
                     {"client_id", client},
                     {"resource", resource},
                     {"refresh_token", tokens["refresh_token"]}};
    for (const auto& [name, value] : changed) fields[name] = value;
    return form("/oauth/token", fields);
  }

  // Whether the access token opens the connection that it is for.
  bool works(const Json& tokens) {
    const Json ping = {{"jsonrpc", "2.0"}, {"id", 1}, {"method", "ping"}};
    // Cuts the path out of the resource, because the token counts only at its connection's
    // address.
    return post(tokens["access_token"], ping, {}, resource.substr(resource.find("/mcp/"))).status == 200;
  }

  std::string resource, client;
  // 43 characters, the shortest verifier that PKCE allows.
  const std::string verifier = std::string(43, 'v');
};

TEST_F(SignInTest, AProgramSignsInAndRenewsItsToken) {
  const std::string target = resource.substr(resource.find("/mcp/"));
  // A program that knows only the address learns from this refusal where to read about signing in,
  // and from that document which server to ask.
  const Answer stranger = send(port, "POST", target, {{"host", place}});
  const std::string issuer = "http://" + place;
  EXPECT_EQ(stranger.headers.get("www-authenticate"), "Bearer resource_metadata=\"" + issuer +
                                                          "/.well-known/oauth-protected-resource" + target +
                                                          "\", scope=\"voveraze\"");
  const Json about =
      send(port, "GET", "/.well-known/oauth-protected-resource" + target, {{"host", place}}).json();
  EXPECT_EQ(about["resource"], resource);
  EXPECT_EQ(about["authorization_servers"], Json::array({issuer}));

  const std::string pending = authorize();
  // What the person is shown before deciding: the name that the program gave itself and the label
  // of the connection.
  const Json question = ask("GET", api_path + "/consent/" + pending).json();
  EXPECT_EQ(question["clientName"], "Robot");
  EXPECT_EQ(question["profile"]["label"], "My assistant");
  const Answer first = exchange(allow(pending));
  ASSERT_EQ(first.status, 200) << first.text;
  EXPECT_EQ(first.headers.get("cache-control"), "no-store");
  EXPECT_EQ(first.json()["expires_in"], 900);
  EXPECT_TRUE(works(first.json()));
  // The general address doesn't take the token of a connection.
  EXPECT_EQ(post(first.json()["access_token"], {}).status, 401);  // only at its own address
  // The connection was set up with the features account and storage. The query can choose among
  // them, and with storage alone the tools of the account are gone.
  EXPECT_EQ(tools(first.json()["access_token"], target).count("get_storage_config"), 1u);
  EXPECT_EQ(tools(first.json()["access_token"], target + "?features=storage").count("list_projects"), 0u);
  // No credential was issued by hand in this test, so the one from the sign-in is the first in the
  // list.
  EXPECT_EQ(ask("GET", api_path + "/credentials").json()["credentials"][0]["resource"], resource);

  // Renewing replaces both tokens, and the access token of the first answer ends with it.
  const Json second = refresh(first.json()).json();
  EXPECT_TRUE(works(second));
  EXPECT_FALSE(works(first.json()));
  // A client can't revoke the tokens of another. The answer is the same as for a success, so it
  // gives nothing away; only works() shows the difference.
  EXPECT_EQ(form("/oauth/revoke", {{"client_id", "another"}, {"token", second["refresh_token"]}}).text, "{}");
  EXPECT_TRUE(works(second));
  EXPECT_EQ(form("/oauth/revoke", {{"client_id", client}, {"token", second["refresh_token"]}}).text, "{}");
  EXPECT_FALSE(works(second));
  EXPECT_EQ(refresh(second).status, 400);
}

TEST_F(SignInTest, AnswersGoOnlyWhereTheyAreSafe) {
  // The code goes to this address, so it has to be https, or http to this machine itself. The bad
  // ones hide another host behind "@" or a backslash, only begin like a local name, have a
  // fragment, user name, blank or line break, or aren't a web address at all.
  for (const char* redirect :
       {"http://evil.example/", "http://localhost.evil.example/", "http://127.0.0.1@evil.example/",
        "javascript:alert(1)", "https://good.example/#x", "https://good.example\\@evil.example/",
        "https://user@good.example/", "/callback", "file:///etc", "http://127.0.0.1.evil.example/",
        "http://127.0.0.2/", " https://good.example/", "http://127.0.0.1ü/",
        "http://127.0.0.1:1@evil.example/", "https://good.example/a\nb"})
    EXPECT_EQ(register_client(redirect), "") << redirect;
  // Another path, a query, letters outside ASCII and the local address of IPv6 are all allowed.
  for (const char* redirect : {"https://good.example/a?b=c", "http://localhost:1/", "http://[::1]:2/x",
                               "https://büro.example/a,b c*?[ä]"})
    EXPECT_NE(register_client(redirect), "") << redirect;

  const std::string other = register_client("https://evil.example/");
  // A local program may get another port each time it runs, so 4711 is accepted where 9 was
  // registered. Host, path and query still have to match.
  EXPECT_NE(authorize({{"redirect_uri", "http://127.0.0.1:4711/callback?a=1"}}), "");  // started anew
  const Fields refused[] = {{{"redirect_uri", "http://127.0.0.1:9/callback"}},
                            {{"redirect_uri", "http://localhost:9/callback?a=1"}},
                            {{"redirect_uri", "http://127.0.0.1:9@evil.example/callback?a=1"}},
                            {{"redirect_uri", "http://127.0.0.1:99999/callback?a=1"}},
                            {{"redirect_uri", "https://evil.example/"}},
                            {{"client_id", other}},
                            {{"response_type", "token"}},
                            {{"code_challenge_method", "plain"}},
                            {{"code_challenge", "x"}},
                            {{"scope", "voveraze admin"}},
                            {{"resource", resource + "/"}},
                            {{"resource", resource + "?x"}},
                            {{"resource", "https://evil.example" + resource.substr(resource.find("/mcp/"))}},
                            {{"resource", "http://" + place + "/mcp/" + std::string(32, '0')}}};
  for (const Fields& changed : refused) EXPECT_EQ(authorize(changed), "") << changed.begin()->second;

  // A refusal leads back to the program, too, so that it doesn't wait in vain; it gets an error in
  // place of a code.
  const Answer denied = ask("POST", api_path + "/consent/" + authorize(), R"({"approve":false})");
  EXPECT_EQ(denied.json()["redirect"].get<std::string>().find("&code="), std::string::npos);
  EXPECT_NE(denied.json()["redirect"].get<std::string>().find("&error=access_denied"), std::string::npos);
}

TEST_F(SignInTest, ACodeServesItsOwnerOnce) {
  const std::string pending = authorize(), code = allow(pending);
  // A question can be answered once. Its request is gone after the consent, so a second click
  // can't produce another code.
  EXPECT_EQ(ask("POST", api_path + "/consent/" + pending, R"({"approve":true})").error(),
            "Request not found");
  const std::string thief = register_client("https://evil.example/");
  // Each attempt has something wrong with it and gets the same description, which doesn't tell
  // what. None of them uses up the code, or the race below would have no winner.
  const Fields attempts[] = {
      {{"client_id", thief}},  {{"client_id", thief}, {"redirect_uri", "https://evil.example/"}},
      {{"redirect_uri", ""}},  {{"code_verifier", std::string(43, 'w')}},
      {{"code_verifier", ""}}, {{"resource", resource + "0"}},
      {{"code", code + "x"}},  {{"grant_type", "client_credentials"}}};
  for (const Fields& changed : attempts) {
    const Answer answer = exchange(code, changed);
    EXPECT_EQ(answer.status, 400) << changed.begin()->first;
    EXPECT_EQ(answer.json()["error_description"], "Invalid, expired, or unauthorized OAuth request");
  }

  // Two at the same time: one gets the tokens.
  std::atomic<int> served = 0;
  std::vector<std::thread> racers;
  // Four threads send the same valid code. The counter is atomic because all of them add to it,
  // and exactly one may have succeeded.
  for (int i = 0; i < 4; ++i) racers.emplace_back([&] { served += exchange(code).status == 200; });
  for (std::thread& racer : racers) racer.join();
  EXPECT_EQ(served, 1);
}

TEST_F(SignInTest, AStolenRefreshTokenEndsTheConnection) {
  const Json first = exchange(allow(authorize())).json();
  // A refresh token is bound to its client; this failed attempt doesn't end the connection, as the
  // next line shows.
  EXPECT_EQ(refresh(first, {{"client_id", register_client("https://evil.example/")}}).status, 400);
  const Json second = refresh(first).json();
  // A program may renew twice at nearly the same time. For a while the used token gives the same
  // new tokens again instead of counting as stolen.
  EXPECT_EQ(refresh(first).json(), second);   // for a call beside the first one
  EXPECT_EQ(refresh(second).json(), second);  // for one that came a moment later
  EXPECT_TRUE(works(second));
  change(false);
  change(true);                           // forgets what was answered just now
  // With the remembered answer gone, the used token is taken for a stolen one. The connection ends
  // as a whole: the newer access token stops working and the newer refresh token is refused.
  EXPECT_EQ(refresh(first).status, 400);  // somebody else has it, too
  EXPECT_FALSE(works(second));
  EXPECT_EQ(refresh(second).status, 400);

  // What was set up for one address counts at no other.
  const std::string pending = authorize();
  // The request was made for the old port and the server has moved since, so the consent must not
  // produce a code for the new address.
  switch_on();
  EXPECT_EQ(ask("POST", api_path + "/consent/" + pending, R"({"approve":true})").error(),
            "Endpoint changed; reconnect your agent");
}

TEST_F(SignInTest, StrangersWaitWhenTheyAskTooOften) {
  // A page of others has a browser load pictures from here, which must not keep out assistants.
  Fields picture = {{"host", place}, {"sec-fetch-site", "cross-site"}, {"sec-fetch-dest", "image"}};
  // More requests than a stranger is allowed, all refused before they are counted: the token
  // request below is answered 400 for its content, not 429.
  for (int i = 0; i < 130; ++i) EXPECT_EQ(send(port, "GET", "/oauth/authorize", picture).status, 403);
  EXPECT_EQ(form("/oauth/token", {{"grant_type", "x"}}).status, 400);
  picture["sec-fetch-dest"] = "document";  // a person follows a link
  // Let through as a navigation, and refused only because it has no parameters.
  EXPECT_EQ(send(port, "GET", "/oauth/authorize", picture).status, 400);

  int refused = 0;
  // Of 130 requests at least 10 must be turned away, so no more than 120 got through. The exact
  // number is left open, since some allowance may come back while the loop runs.
  for (int i = 0; i < 130; ++i) refused += form("/oauth/token", {{"grant_type", "x"}}).status == 429;
  EXPECT_GE(refused, 10);
  // What programs read before signing in stays available even when the limit has been reached.
  EXPECT_EQ(send(port, "GET", "/.well-known/oauth-authorization-server", {{"host", place}}).status, 200);
}

// ----------------------------------------------------------------------------------------- Secrets

TEST_F(AssistantsTest, APersonTypesASecretForAnAssistant) {
  const std::string project = new_project();
  // Called for the identifier that it leaves in credential; the token isn't used.
  issue(only({project}));
  // A second view of the server's own directory. What is opened here is found by the running
  // server, because the requests are kept in files there.
  mcp::SecretRequests requests(folder / "data/administration");
  const std::string path = api_path + "/secrets/" + requests.open(project, "MAIL_KEY", credential, false).id;
  EXPECT_EQ(ask("GET", path).json(),
            json::parse(R"({"completed":false,"name":"MAIL_KEY","projectName":"Shop"})"));
  // A refused value leaves the request open, so the next one is still accepted. After that it is
  // completed and can't be used to replace the secret.
  EXPECT_EQ(ask("POST", path, R"({"value":""})").error(), "Secret value must contain 1–4096 bytes");
  EXPECT_EQ(ask("POST", path, R"({"value":"s3cret"})").json(), json::parse(R"({"stored":true})"));
  EXPECT_EQ(ask("POST", path, R"({"value":"other"})").error(), "Secret request already completed");
  // Reads the stored value itself, as the administration's answer says only that something was
  // stored.
  EXPECT_EQ(manager->installation()
                ->secrets->get(manager->installation()->registry.get(project).credential_ref)
                .functions["MAIL_KEY"],
            "s3cret");

  // Opened while the credential is still valid and answered after it has been revoked: the
  // person's value must not be stored for an assistant that has lost its access.
  const std::string late = api_path + "/secrets/" + requests.open(project, "OTHER", credential, false).id;
  ask("DELETE", api_path + "/credentials/" + credential);
  EXPECT_EQ(ask("POST", late, R"({"value":"s3cret"})").error(), "Agent no longer has access to this project");
}

}  // namespace
}  // namespace kivo::admin
