// Apps of the finished program, as tests use them.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>
#include <set>
#include <sstream>

#include "common/async/loops.h"
#include "common/files.h"
#include "common/http/client.h"
#include "common/http/server.h"
#include "common/json.h"
#include "common/temporary.h"
#include "runtime/compute/container/trial.h"
#include "tests/program.h"

namespace kivo {

namespace fs = std::filesystem;
using testing::AnyOf, testing::HasSubstr, testing::StartsWith;
using Clock = std::chrono::steady_clock;

// Evaluates what it is sent, which is how the tests get around inside.
inline const char* const tool = R"(
import { connect } from "node:net";
const libc = Deno.dlopen("libc.so.6", {syscall: {parameters: Array(7).fill("i64"), result: "i64"}});
const call = (...n) => Number(libc.symbols.syscall(...[...n, 0, 0, 0, 0, 0, 0].slice(0, 7).map(BigInt)));
const read = (path) => { try { return Deno.readTextFileSync(path); } catch (e) { return e.name; } };
const write = (path) => { try { return Deno.writeTextFileSync(path, "changed"), read(path); } catch (e) { return e.name; } };
const touch = (path) => { try { Deno.openSync(path, {write: true}).close(); return "may be changed"; } catch (e) { return e.name; } };
const list = (path) => [...Deno.readDirSync(path)].map((e) => e.name).sort().join(" ");
const shell = (text) => new Deno.Command("/bin/sh", {args: ["-c", text]}).spawn();
const dial = (host, port) => new Promise((done) => {
  const socket = connect({host, port}, () => socket.write("GET / HTTP/1.0\r\n\r\n"));
  let text = "";
  socket.on("data", (data) => text += data).on("end", () => done(text.split("\r\n\r\n").pop()));
  socket.on("error", (error) => done(error.code));
});
let count = 0;
export default { async fetch(request) {
  const path = new URL(request.url).pathname;
  if (path == "/eval") return new Response(String(await eval(await request.text())));
  if (path == "/drip") return new Response(new ReadableStream({async start(stream) {
    for (const part of ["one", "two"]) {
      stream.enqueue(new TextEncoder().encode(part));
      await new Promise((done) => setTimeout(done, 300));
    }
    stream.close();
  }}));
  if (path == "/socket") {
    const {socket, response} = Deno.upgradeWebSocket(request);
    socket.onmessage = (message) => socket.send("echo " + message.data);
    return response;
  }
  return new Response(`${path} ${++count} ${Deno.env.get("GREETING")}`);
}};)";

// All that runs below a process, as the machine sees it.
inline std::set<pid_t> below(pid_t top) {
  std::map<pid_t, pid_t> parents;
  for (const auto& entry : fs::directory_iterator("/proc")) {
    const pid_t id = std::atoi(entry.path().filename().c_str());
    std::ifstream status(entry.path() / "stat");
    std::string text;
    if (id == 0 || !std::getline(status, text)) continue;
    char state;
    std::istringstream rest(text.substr(text.rfind(')') + 1));
    if (rest >> state >> parents[id] && state == 'Z') parents.erase(id);
  }
  std::set<pid_t> found = {top};
  for (size_t before = 0; before != found.size();) {
    before = found.size();
    for (auto [id, parent] : parents)
      if (found.count(parent)) found.insert(id);
  }
  found.erase(top);
  return found;
}

// Whether it runs no more. It may still have its number: the first process of a container often sees to
// nobody.
inline bool has_ended(pid_t id) {
  std::ifstream status("/proc/" + std::to_string(id) + "/stat");
  std::string text;
  return !std::getline(status, text) || text[text.rfind(')') + 2] == 'Z';
}

class Compute : public testing::Test {
 protected:
  Compute() {
    fs::create_directories(folder / "tool");
    files::atomic_write(folder / "tool/main.ts", tool);
    fs::create_directories(folder / "node");
    files::atomic_write(folder / "node/index.js",
                        "require('http').createServer((q, a) => a.end('node ' + q.url)).listen(8080)");
  }

  void SetUp() override {
    if (const auto obstacle = compute::container_obstacle(beside("kivo-wasm")))
      GTEST_SKIP() << "this system lets no container start: " << *obstacle;
  }

  std::vector<std::string> arguments(std::vector<std::string> more) {
    std::vector<std::string> all = {
        "--cache-dir", folder / "cache", "--storage-dir", folder / "files",
        "--listen",    "127.0.0.1:0",    "--compute-app", "tool=deno:" + (folder / "tool").string()};
    all.insert(all.end(), more.begin(), more.end());
    return all;
  }
  void start(std::vector<std::string> more = {}) {
    more.insert(more.end(), {"--db-url", "postgres://a:b@127.0.0.1:1/c"});
    program.emplace(arguments(std::move(more)));
    port = port_in(program->wait_for("listening on http://"));
  }

  std::string ask(const std::string& path, const std::string& body = "", const std::string& token = "") {
    http::Request request{
        .method = body.empty() ? "GET" : "POST", .target = "/compute/v1/" + path, .body = body};
    if (!token.empty()) request.headers.set("x-kivo-desktop-token", token);
    auto send = [](http::Address to, http::Request request) -> Task<std::string> {
      http::Client client;
      http::Response response = co_await client.send(to, std::move(request));
      const std::string text = co_await response.body.text();
      co_return response.status == 200 ? text : std::to_string(response.status) + " " + text;
    };
    return loop.run(send({.port = port}, std::move(request)));
  }
  std::string inside(const std::string& code) { return ask("tool/eval", code); }

  const Temporary folder;
  Loops loop{1};
  std::optional<Program> program;
  std::uint16_t port = 0;
};

}  // namespace kivo
