/*
 * Runs an administration server and checks over real connections whom it lets in, what it answers
 * and how it starts and stops. The tests share the fixture's server, host, cookie and event loop.
 * A test signs in before it asks for anything that needs a session, and passes changed headers as
 * the last argument of ask(). A change to a project is answered with an operation, which follow()
 * turns into the operation's document with its status, result or error. Tests that restart the
 * server await stop() and then finish() before they open it again.
 */
#include <sys/syscall.h>

#include <future>
#include <thread>

#include "api/admin/fixture.h"
#include "common/error.h"
#include "common/http/owner.h"
#include "common/http/wire.h"
#include "common/ids.h"

namespace kivo::admin {
namespace {

const std::string projects_path = "/api/admin/v1/projects";

TEST_F(AdminTest, KeepsStrangersOut) {
  const Answer page = ask("GET", "/projects/abc?x=1");
  EXPECT_EQ(page.status, 303);
  // The whole target is percent-encoded, so that its own "?x=1" stays part of returnTo instead of
  // ending as a parameter of the sign-in page.
  EXPECT_EQ(page.headers.get("location"), "/sign-in?returnTo=%2Fprojects%2Fabc%3Fx%3D1");
  EXPECT_EQ(page.headers.get("x-frame-options"), "DENY");
  // A path of the API gets an error as JSON where a page gets a redirect.
  EXPECT_EQ(ask("GET", projects_path).error(), "Sign in to Kivo Desktop");
  EXPECT_EQ(ask("POST", "/api/admin/v1/login", R"({"launchToken":"x"})").error(), "Sign-in failed");

  sign_in();
  EXPECT_EQ(ask("POST", "/api/admin/v1/login", login).error(), "Sign-in failed");  // a replay
  EXPECT_EQ(ask("GET", projects_path).text, "[]");
  // Each case changes one header of a request that would otherwise pass, so the message shows
  // which check refused it. The session cookie sent twice counts as no session, and the cookie's
  // value doesn't serve as the request token.
  const std::pair<Fields, std::string> cases[] = {
      {{{"host", "localhost:1"}}, "Unknown administration host"},
      {{{"origin", "http://evil.example"}}, "Administration origin rejected"},
      {{{"origin", ""}}, "Administration origin rejected"},
      {{{"cookie", ""}}, "Sign in to Kivo Desktop"},
      {{{"cookie", cookie + "; " + cookie}}, "Sign in to Kivo Desktop"},
      {{{"x-kivo-csrf", ""}}, "Invalid administration request token"},
      {{{"x-kivo-csrf", cookie}}, "Invalid administration request token"}};
  for (const auto& [changed, message] : cases)
    EXPECT_EQ(ask("POST", projects_path, "{}", changed).error(), message);
  // The target names another host in its absolute form, which is refused although the Host header
  // is right.
  EXPECT_EQ(ask("GET", "http://other:1/").status, 421);
  // Both requests come from another origin of the same site and lack an Origin header. Only the
  // destination differs: a picture is refused, while a link that a person follows is let through.
  const Fields picture = {{"origin", ""}, {"sec-fetch-site", "same-site"}, {"sec-fetch-dest", "image"}},
               link = {{"origin", ""}, {"sec-fetch-site", "same-site"}, {"sec-fetch-dest", "document"}};
  EXPECT_EQ(ask("GET", projects_path, "", picture).status, 403);
  EXPECT_EQ(ask("GET", projects_path, "", link).status, 200);
  // Even a followed link is refused here, since this path leads on to a project's function.
  EXPECT_EQ(ask("GET", std::string(projects_path) + "/x/gateway/functions/v1/f", "", link).status, 403);

  ask("DELETE", "/api/admin/v1/session");
  EXPECT_EQ(ask("GET", projects_path).status, 401);
  // Eight wrong passwords are answered as wrong, the ninth as one too many. The sign_in()
  // afterwards still succeeds, so this limit doesn't bar it.
  for (int i = 0; i < 8; ++i)
    EXPECT_EQ(ask("POST", "/api/admin/v1/login", R"({"password":"x"})").status, 401);
  EXPECT_EQ(ask("POST", "/api/admin/v1/login", R"({"password":"x"})").status, 429);
  sign_in();
}

// Every program on this machine's address sets cookies for all of them.
TEST_F(AdminTest, BearsWithCookiesOfOtherPrograms) {
  sign_in();
  // Each foreign cookie stands before the real one: a name outside ASCII, our own name with a
  // value that can't be ours, and one of 100,000 bytes. Unlike a doubled valid cookie, none of
  // them may cost the person the session.
  for (const std::string& other :
       {std::string("größe=1"), std::string("kivo_admin=ü"), "x=" + std::string(100'000, 'x')})
    EXPECT_EQ(ask("GET", projects_path, "", {{"cookie", other + "; " + cookie}}).status, 200)
        << other.substr(0, 20);
}

TEST_F(AdminTest, KnowsWhoseAConnectionIs) {
  http::Listener listener(http::Address{});
  // A plain socket, because the test needs the client's end: the kernel picks its port during
  // connect(), and getsockname() then reads it into the same address structure.
  const int client = ::socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address = {AF_INET, htons(listener.address().port), {htonl(INADDR_LOOPBACK)}, {}};
  socklen_t size = sizeof address;
  ASSERT_EQ(::connect(client, reinterpret_cast<sockaddr*>(&address), size), 0);
  ::getsockname(client, reinterpret_cast<sockaddr*>(&address), &size);
  const http::Address from = {"127.0.0.1", ntohs(address.sin_port)};
  // The owner is looked up by both ends of the connection, the client's address first. This
  // process made the connection, so its own effective user comes back.
  EXPECT_EQ(http::owner(from, listener.address()), ::geteuid());
  ::close(client);
  // Once the client's end is closed there is no owner to find, and the answer is empty rather than
  // an old one.
  EXPECT_EQ(http::owner(from, listener.address()), std::nullopt);
}

// They see the launch address, which stands in the browser's arguments.
TEST_F(AdminTest, RefusesOtherUsersOfTheMachine) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can be somebody else";
  // Takes the number after the colon of host, so that the connection can be made without the
  // fixture's helpers.
  const http::Address here = {"127.0.0.1", std::uint16_t(std::stoi(host.substr(host.find(':') + 1)))};
  auto ask_as_nobody = [&] {
    std::string answer;
    // The raw system call changes the calling thread only, where the C library's function would
    // change the whole process. The saved user is given up too, so the thread can't become root
    // again and has to end with the request. join() keeps the captured references valid until
    // then.
    std::thread([&] {
      ::syscall(SYS_setresuid, 65534, 65534, 65534);  // this thread alone
      answer =
          http::Wire(here).send("GET / HTTP/1.1\r\nHost: " + host + "\r\nConnection: close\r\n\r\n").read();
    }).join();
    return answer;
  };
  const std::string refusal = ask_as_nobody();
  EXPECT_TRUE(refusal.starts_with("HTTP/1.1 403 ")) << refusal;
  EXPECT_TRUE(refusal.ends_with("Only root can open this administration.\n")) << refusal;
  ::setenv("SUDO_UID", "65534", 1);
  // With SUDO_UID naming user 65534, the same request that was refused above gets the page: the
  // person who called sudo may come in.
  EXPECT_TRUE(ask_as_nobody().ends_with("the page"));
  ::unsetenv("SUDO_UID");

  // All that comes through a proxy is the proxy's.
  loop.run(server->stop());
  loop.run(server->finish());
  // Opened again on the same port, now with a public origin. The connection then belongs to a
  // proxy, so its user no longer decides.
  open(here.port, "https://admin.example");
  EXPECT_TRUE(ask_as_nobody().ends_with("the page"));
}

// Holds up a start halfway and checks that a request which comes too early waits for its answer
// instead of getting a wrong one.
TEST_F(AdminTest, ServesNobodyBeforeItHasStarted) {
  loop.run(server->stop());
  loop.run(server->finish());
  // One of the last parts of the start waits for whoever changes connections.
  auto held = loop.run(manager->installation()->hosted.write());
  const http::Address here = {"127.0.0.1", std::uint16_t(std::stoi(host.substr(host.find(':') + 1)))};
  // open() blocks until the start is through, which the held lock prevents, so it runs on another
  // thread.
  auto started = std::async(std::launch::async, [&] { open(here.port); });
  std::optional<http::Wire> early;
  // Connecting fails until the server listens. The loop tries again each millisecond and goes on
  // with the first connection that is accepted.
  while (!early) try {
      early.emplace(here);
    } catch (const Error&) {
      std::this_thread::sleep_for(1ms);
    }
  auto answer = std::async(std::launch::async, [&] {
    return early->send("GET / HTTP/1.1\r\nHost: " + host + "\r\nConnection: close\r\n\r\n").read();
  });
  // The connection stands and the request is sent, yet no answer comes within 100 ms. That is the
  // state between listening and having started.
  EXPECT_EQ(answer.wait_for(100ms), std::future_status::timeout);
  // Has to come before started.get(), which would otherwise wait forever for a start that waits
  // for this lock.
  held.release();
  started.get();
  EXPECT_TRUE(answer.get().ends_with("the page"));
}

TEST_F(AdminTest, RunsProjects) {
  sign_in();
  const std::string request = R"({"name":"Shop","databasePassword":"a long enough password"})";
  // The idempotency key becomes the operation's identifier. Sending the same request with the same
  // key gives that operation again, and the list below still holds one project.
  const std::string key = new_uuid();
  const Json created = follow(ask("POST", projects_path, request, {{"idempotency-key", key}}));
  ASSERT_EQ(created["status"], "complete") << created;
  EXPECT_EQ(created["result"]["state"], "running");
  const std::string project = projects_path + "/" + created["result"]["id"].get<std::string>();
  EXPECT_EQ(ask("POST", projects_path, request, {{"idempotency-key", key}}).json()["operationId"], key);
  // The key is bound to the request that it first came with, so it can't stand for stopping the
  // project.
  EXPECT_EQ(ask("POST", project + "/stop", "", {{"idempotency-key", key}}).error(),
            "Idempotency-Key was already used for a different request");
  EXPECT_EQ(ask("GET", projects_path).json().size(), 1u);

  EXPECT_EQ(ask("POST", project + "/credentials/reveal").json()["databasePassword"],
            "a long enough password");
  EXPECT_EQ(follow(ask("PATCH", project, R"({"name":"Blog"})"))["result"]["name"], "Blog");
  // 99 isn't the project's revision. The request is still accepted as an operation, and the
  // conflict shows only in that operation's document.
  EXPECT_EQ(follow(ask("PATCH", project, R"({"name":"x","expectedRevision":99})"))["error"],
            "Settings changed in another tab. Refresh this page before saving again.");
  EXPECT_EQ(follow(ask("POST", project + "/stop"))["result"]["state"], "stopped");
  EXPECT_EQ(follow(ask("POST", project + "/start"))["result"]["state"], "running");
  EXPECT_EQ(follow(ask("DELETE", project))["result"], nullptr);
  EXPECT_EQ(ask("GET", project).error(), "Project not found");
  // Creating, two changes of settings, stopping, starting and deleting make six. The failed change
  // counts; the repeated key and the refused one added nothing.
  EXPECT_EQ(ask("GET", "/api/admin/v1/operations").json().size(), 6u);
}

TEST_F(AdminTest, RefusesBrokenRequestsInPlainWords) {
  sign_in();
  struct {
    const char *method, *path, *body;
    int status;
    const char* message;
  } cases[] = {{"POST", "/projects", "{", 400, "Failed to parse the request body as JSON"},
               {"POST", "/projects", R"({"name":"x"})", 400, "databasePassword"},
               {"PUT", "/projects", "", 405, ""},
               {"GET", "/operations/x", "", 404, "Operation no longer available; inspect project state"},
               {"GET", "/nothing", "", 404, "Unknown administration endpoint"},
               {"GET", "/projects/", "", 404, "Unknown administration endpoint"},
               {"PATCH", "/settings", R"({"launchAtLogin":"on"})", 400, "launchAtLogin must be a boolean"},
               {"PATCH", "/settings", R"({"metrics":{"port":1}})", 400, "Metrics requires enabled (boolean)"},
               {"PATCH", "/settings", R"({"launch":true})", 400, "Unknown setting: launch"},
               {"POST", "/studio/retry", "", 404, "Studio is not installed"}};
  for (const auto& [method, path, body, status, message] : cases) {
    const Answer answer = ask(method, std::string("/api/admin/v1") + path, body);
    EXPECT_EQ(answer.status, status) << method << path;
    // The message may stand anywhere in the answer. An empty one is found in every text, so the
    // PUT case checks the status alone.
    EXPECT_NE(answer.text.find(message), answer.text.npos) << method << path << ": " << answer.text;
  }
  EXPECT_EQ(ask("POST", projects_path, "{}", {{"content-type", "text/plain"}}).status, 415);
  // 70,000 blanks are over the limit for a body, which is found while reading and before anything
  // is parsed.
  EXPECT_EQ(ask("PATCH", "/api/admin/v1/settings", std::string(70'000, ' ')).status, 413);
}

TEST_F(AdminTest, ServesThePages) {
  EXPECT_EQ(ask("GET", "/").text, "the page");
  EXPECT_EQ(ask("GET", "/sign-in").text, "the page");
  EXPECT_EQ(ask("GET", "/manage-assets/app.js").text, "the script");
  // The encoded "../" doesn't climb out of the assets' directory; the answer is the page, not a
  // file named key.
  EXPECT_EQ(ask("GET", "/manage-assets/..%2f..%2fkey").text, "the page");
  sign_in();
  EXPECT_EQ(ask("GET", "/organizations").error(), "Studio assets are not installed");
}

TEST_F(AdminTest, ServesMetricsWhileTheyAreOn) {
  sign_in();
  const std::uint16_t port = http::lasting_port();
  http::Listener taken({"127.0.0.1", port});
  auto set = [&](bool on) {
    return ask("PATCH", "/api/admin/v1/settings",
               R"({"launchAtLogin":true,"metrics":{"enabled":)" + std::string(on ? "true" : "false") +
                   ",\"port\":" + std::to_string(port) + "}}");
  };
  // The port is held by the listener above, so switching metrics on fails at once and the person
  // learns of it.
  EXPECT_EQ(set(true).error(), "Cannot bind metrics port");
  // release() takes the socket out of the listener and reset() closes it, which frees the port for
  // the next attempt.
  taken.release().reset();
  EXPECT_EQ(set(true).json()["metrics"]["enabled"], true);
  EXPECT_TRUE(at_login);

  // Points host at the metrics port for the raw requests below. The old value is put back before
  // the next ask(), which has to reach the administration again.
  const std::string admin_host = std::exchange(host, "127.0.0.1:" + std::to_string(port));
  const Answer metrics = raw("GET", "/metrics", {{"host", host}});
  EXPECT_TRUE(metrics.text.starts_with("# HELP kivo_desktop_gateway_requests Gateway responses by"))
      << metrics.text;
  EXPECT_NE(metrics.text.find("\nkivo_desktop_projects{state=\"running\"} 0\n"), metrics.text.npos);
  EXPECT_TRUE(metrics.text.ends_with("\n# EOF\n"));
  EXPECT_EQ(raw("GET", "/metrics", {{"host", "x"}}).status, 421);
  // Metrics are for programs that collect them: a request with an Origin header is refused, even
  // with the administration's own origin.
  EXPECT_EQ(raw("GET", "/metrics", {{"host", host}, {"origin", origin}}).status, 403);
  host = admin_host;
  EXPECT_EQ(set(false).json()["metrics"]["enabled"], false);
  // Binding would throw if the metrics server still held the port, so this line is a check by
  // itself.
  http::Listener free_again({"127.0.0.1", port});
}

}  // namespace
}  // namespace kivo::admin
