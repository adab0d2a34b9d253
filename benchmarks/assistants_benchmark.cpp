// What assistants wait for: the list of their tools, and a small query that may write, against the same query
// over the Studio's API and the three entries that such a call leaves in the journal.
#include <chrono>
#include <functional>
#include <iostream>
#include <vector>

#include "api/operations/operations.h"
#include "benchmarks/median.h"
#include "common/clock.h"
#include "common/ids.h"
#include "tests/studio.h"

namespace kivo::mcp {
namespace {

// Starts the application, switches its MCP endpoint on and gets a bearer token through the admin
// API, then times four pieces of work in turn for 300 rounds: the list of tools, one execute_sql
// call, the same select over the Studio's API, and three journal entries. The timed actions check
// their own answers and throw on a bad one, which main prints before it returns 1. The medians are
// printed beside their limits, but a slow result doesn't change the exit status.
double milliseconds(const std::function<void()>& work) {
  const auto begin = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();
}

void check(bool good, const std::string& what) {
  if (!good) throw Error(what);
}

void run() {
  studio::Application app;
  const auto ask = [&](const std::string& method, const std::string& path, const Json& body) {
    const auto [status, text] = app.ask(method, path, json::to_text(body));
    check(status == 200, text);
    return json::parse(text);
  };
  // The listener is a temporary and gone at the end of this statement. It's there to learn a free
  // port, which the MCP endpoint is then told to take.
  const std::uint16_t port = http::Listener(http::Address{}).address().port;
  ask("PUT", "/api/admin/v1/mcp", {{"enabled", true}, {"port", port}});
  // The grant names this one project and includes database_write, so the query below is measured
  // as one that may write.
  const Json grant = {
      {"projects", Json::array({app.id})},
      {"installation", false},
      {"scopes", Json::array({"database_read", "database_write", "logs_read", "storage_read"})}};
  const std::string token =
      ask("POST", "/api/admin/v1/mcp/credentials",
          {{"label", "benchmark"}, {"grant", grant}, {"expiresAt", unix_seconds() + 999}})["token"];

  const auto request = [&](const std::string& method, const Json& params) {
    http::Request request = {.method = "POST", .target = "/mcp"};
    request.headers = {{"host", "127.0.0.1:" + std::to_string(port)},
                       {"authorization", "Bearer " + token},
                       {"content-type", "application/json"}};
    request.body = json::to_text({{"jsonrpc", "2.0"}, {"id", 1}, {"method", method}, {"params", params}});
    // The coroutine captures nothing and takes the client, port and request as parameters, so its
    // frame has its own port and request for as long as it runs.
    const std::string text =
        app.loop.run([](http::Client client, std::uint16_t port, http::Request request) -> Task<std::string> {
          http::Response response = co_await client.send({"127.0.0.1", port}, std::move(request));
          co_return co_await response.body.text();
        }(app.client, port, std::move(request)));
    // JSON-RPC reports failures inside the body, so the text is searched instead of the status.
    // The bare word isError is enough to fail, whatever value follows it.
    check(text.find("\"error\"") == text.npos && text.find("isError") == text.npos, text);
  };

  operations::Operations journal(app.folder / "journal");
  std::vector<double> list, call, query, entries;
  for (int i = 0; i < 300; ++i) {
    // One id ties the three entries of a round together, and a new one keeps rounds apart. It's
    // made outside the timed work.
    const std::string id = new_uuid();
    list.push_back(milliseconds([&] { request("tools/list", Json::object()); }));
    call.push_back(milliseconds([&] {
      request("tools/call", {{"name", "execute_sql"}, {"arguments", {{"query", "select 1 as one"}}}});
    }));
    query.push_back(milliseconds([&] {
      ask("POST", "/api/platform/pg-meta/" + app.id + "/query", {{"query", "select 1 as one"}});
    }));
    entries.push_back(milliseconds([&] {
      journal.accept(id, "mcp:execute_sql", app.id, {{"query", "select 1 as one"}});
      journal.phase(id, "running");
      journal.complete(id, {{"success", true}});
    }));
  }
  // The last figure is a difference of medians: with 5 ms for the call, 2 for the query and 1 for
  // the entries, 2 ms are left as the cost of MCP itself.
  std::cout << "the list of tools: " << median(list) << " ms (at most 2 are asked)\n"
            << "a small query: " << median(call) << " ms; over the Studio's API " << median(query)
            << " ms, three entries " << median(entries) << " ms, so "
            << median(call) - median(query) - median(entries) << " ms more (at most 2 are asked)"
            << std::endl;
}

}  // namespace
}  // namespace kivo::mcp

int main() {
  try {
    kivo::mcp::run();
  } catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}
