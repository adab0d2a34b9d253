#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/async/loops.h"
#include "common/error.h"
#include "common/http/headers.h"
#include "common/http/message.h"
#include "common/http/router.h"
#include "common/http/url.h"

namespace kivo::http {
namespace {

std::string text(const Headers& headers) {
  std::string text;
  for (auto [name, value] : headers) text.append(name).append("=").append(value).append(";");
  return text;
}

TEST(Headers, KeepOrderAndRepetition) {
  Headers headers = {{"Host", "a"}, {"Cookie", "1"}, {"cookie", "2"}};
  EXPECT_EQ(headers.get("COOKIE"), "1");
  EXPECT_EQ(headers.count("cookie"), 2u);
  EXPECT_EQ(headers.get("none"), "");
  headers.set("Cookie", headers.get("cookie"));
  EXPECT_EQ(text(headers), "Host=a;Cookie=1;");
  EXPECT_THROW(headers.add("a", "b\r\nSet-Cookie: c"), Error);
  EXPECT_THROW(headers.add("a b", "c"), Error);
}

TEST(Headers, LoseWhatConcernsOneConnection) {
  Headers headers = {
      {"Connection", "upgrade, X-Own"}, {"Upgrade", "WebSocket"}, {"x-own", "1"}, {"TE", "x"}, {"A", "b"}};
  EXPECT_TRUE(is_websocket_upgrade(headers));
  EXPECT_FALSE(is_websocket_upgrade({{"Connection", "upgrade, \xff"}, {"Upgrade", "websocket"}}));
  strip_hop_by_hop(headers);
  EXPECT_EQ(text(headers), "A=b;");
}

TEST(Request, TakesItsTargetApart) {
  struct Case {
    std::string method, target, authority, path, path_and_query;
  };
  const Case cases[] = {
      {"GET", "/a/../b%20?c=/d?", "", "/a/../b%20", "/a/../b%20?c=/d?"},
      {"GET", "http://host:1/a?b", "host:1", "/a", "/a?b"},
      {"GET", "http://host?b", "host", "/", "/?b"},
      {"GET", "/a?u=http://b/c", "", "/a", "/a?u=http://b/c"},
      {"GET", "?b", "", "/", "/?b"},
      {"OPTIONS", "*", "", "*", "*"},
      {"CONNECT", "host:1", "host:1", "", ""},
  };
  for (const Case& each : cases) {
    Request request{.method = each.method, .target = each.target};
    EXPECT_EQ(request.authority(), each.authority) << each.target;
    EXPECT_EQ(request.path(), each.path) << each.target;
    EXPECT_EQ(request.path_and_query(), each.path_and_query) << each.target;
  }
}

TEST(Address, IsWrittenAsBrowsersDo) {
  EXPECT_EQ(authority("127.0.0.1", 8080), "127.0.0.1:8080");
  EXPECT_EQ(authority("127.0.0.1", 80), "127.0.0.1");
}

TEST(Url, EncodesAndDecodes) {
  EXPECT_EQ(form_encode("/settings?tab=x y*"), "%2Fsettings%3Ftab%3Dx+y*");
  EXPECT_EQ(form_value("&a&api%6Bey=1+2%2&apikey=3", "apikey"), "1 2%2");
  EXPECT_EQ(form_value("a&b=1", "a"), "");
  EXPECT_EQ(form_value("b=1", "a"), std::nullopt);
  for (const char* path : {"/a/..", "/a/%2E%2e/b", "/./", "..", "/a/.%2e", "/a%2F..%2fb"})
    EXPECT_TRUE(has_dot_segment(path)) << path;
  for (const char* path : {"/", "/a..b/...", "", "/%2E%2e%2e"}) EXPECT_FALSE(has_dot_segment(path)) << path;
}

TEST(Router, FindsTheMostLiteralRoute) {
  Loops loops(1);
  auto say = [](const std::string& name) {
    return [name](Request& request) -> Task<Response> {
      std::string text = name;
      for (auto& [key, value] : request.parameters) text.append(" ").append(key).append("=").append(value);
      co_return reply(200, text);
    };
  };
  Router router;
  router.on("GET", "/", say("root"));
  router.on("GET", "/p", say("list")).on("POST", "/p", say("create"));
  router.on("GET", "/p/{id}", say("one"));
  router.on("GET", "/p/{id}/f/{slug}", say("function")).on("PUT", "/p/{id}/f/settings", say("settings"));
  router.on("*", "/p/{id}/gateway/{*path}", say("gateway"));
  auto ask = [&](const std::string& method, const std::string& target) {
    Request request{.method = method, .target = target};
    Response response = loops.run(router(request));
    return std::to_string(response.status) + " " + *response.body.content() +
           std::string(response.headers.get("allow"));
  };
  struct Case {
    std::string method, target, answer;
  };
  const Case cases[] = {
      {"GET", "/", "200 root"},
      {"GET", "/p?x=/", "200 list"},
      {"HEAD", "/p", "200 list"},
      {"PUT", "/p", "405 GET,HEAD,POST"},
      {"GET", "/p/a%20b%2Fc", "200 one id=a b/c"},
      {"GET", "/p/%ff", "400 Invalid URL: Invalid UTF-8 in `id`"},
      {"GET", "/p/1/f/x", "200 function id=1 slug=x"},
      {"GET", "/p/1/f/settings", "405 PUT"},
      {"PATCH", "/p/1/gateway/a//b/../c?d", "200 gateway id=1 path=a//b/../c"},
      {"GET", "/p/1/gateway/", "200 gateway id=1 path="},
      {"GET", "/p/1/gateway", "404 "},
      {"GET", "/p/", "404 "},
      {"GET", "//p", "404 "},
      {"GET", "/P", "404 "},
      {"OPTIONS", "*", "404 "},
      {"CONNECT", "p:1", "404 "},
  };
  for (const Case& each : cases)
    EXPECT_EQ(ask(each.method, each.target), each.answer) << each.method << each.target;
  router.otherwise(say("fallback"));
  EXPECT_EQ(ask("DELETE", "/p/"), "200 fallback");
  EXPECT_EQ(ask("PUT", "/p"), "405 GET,HEAD,POST");
}

}  // namespace
}  // namespace kivo::http
