// The loop, with a service and its clients in one program.
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>

#include "guests/lib/http_client.h"
#include "guests/lib/http_server.h"
#include "guests/lib/json.h"
#include "guests/lib/system.h"
#include "guests/lib/websocket.h"

namespace kivo::guests {
namespace {

using testing::HasSubstr;

int port_of(int listener) {
  sockaddr_in address = {};
  socklen_t size = sizeof address;
  getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
  return ntohs(address.sin_port);
}

std::string left;  // what was handled for who had left

Task<> handle(Request& request, Response& response) {
  if (request.path == "/left") {
    left += request.method;
  } else if (request.path == "/echo") {  // in pieces, both ways
    response.size = request.size();
    for (std::string_view part; !(part = co_await request.read()).empty();)
      if (!co_await response.write(part)) break;
  } else if (request.path == "/size") {
    const auto body = co_await request.text(1 << 20);
    response.status = body ? 200 : request.trouble();
    response.body = std::to_string(body ? body->size() : 0);
  } else if (request.path == "/socket") {
    WebSocket socket(response);
    if (!co_await socket.accept(request)) co_return;
    while (auto text = co_await socket.read()) socket.send(*text + "!");
  } else {
    response.body = request.method + request.path + "?" + request.query;
  }
}

class Service : public testing::Test {
 protected:
  Service() { signal(SIGPIPE, SIG_IGN); }

  Task<std::string> talk(std::string said) {  // everything until the service hangs up
    Stream stream = co_await connect("127.0.0.1", port);
    co_await stream.write(said);
    while (co_await stream.receive(5 * second)) {
    }
    co_return std::string(stream.received());
  }

  int run_with_service(std::function<Task<int>()> test) {
    start([](int listener) -> Task<> { co_await serve({listener}, handle); }(listener));
    const int code = run(test());
    end_tasks();
    return code;
  }

  const int listener = sys::listen(0), port = port_of(listener);
  const std::string url = "http://127.0.0.1:" + std::to_string(port);
};

TEST_F(Service, AnswersWhatIsAskedInAnyForm) {
  run_with_service([this]() -> Task<int> {
    EXPECT_EQ((co_await fetch({.url = url + "/a?b"})).body, "GET/a?b");
    const std::string large(3'000'000, 'x');
    const Fetched echo =
        co_await fetch({.method = "POST", .url = url + "/echo", .body = large, .largest = 4 << 20});
    EXPECT_EQ(echo.body, large);
    EXPECT_EQ((co_await fetch({.method = "POST", .url = url + "/size", .body = large})).status, 413);

    const std::string end = "Connection: close\r\n\r\n";
    const std::string two = co_await talk("GET /1 HTTP/1.1\r\n\r\nGET /2 HTTP/1.1\r\n" + end);
    EXPECT_THAT(two, HasSubstr("GET/1?HTTP/1.1 200 OK"));
    EXPECT_THAT(two, HasSubstr("GET/2?"));
    EXPECT_THAT(co_await talk("POST /echo HTTP/1.1\r\nTransfer-Encoding: chunked\r\n" + end +
                              "3\r\nabc\r\n0\r\n\r\n"),
                HasSubstr("\r\n\r\n3\r\nabc\r\n0\r\n\r\n"));
    EXPECT_THAT(co_await talk("HEAD /1 HTTP/1.1\r\n" + end), testing::EndsWith("\r\n\r\n"));
    EXPECT_THAT(
        co_await talk("POST /size HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 1\r\n" + end + "x"),
        testing::StartsWith("HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK"));
    EXPECT_THAT(co_await talk("GET / HTTP/1.1\r\nX y\r\n\r\n"), HasSubstr("400 Bad Request"));
    EXPECT_THAT(co_await talk("GET /" + std::string(70'000, 'x')), HasSubstr("431"));
    co_return 0;
  });
}

TEST_F(Service, TalksOverWebSocket) {
  run_with_service([this]() -> Task<int> {
    const std::string mask(4, '\0'),
        hello =
            "GET /socket HTTP/1.1\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
            "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: ";
    const std::string heard = co_await talk(hello + "dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n\x01\x81" + mask +
                                            "a\x89\x80" + mask + "\x80\x81" + mask + "b\x88\x80" + mask);
    EXPECT_THAT(heard, HasSubstr("Sec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n"));
    EXPECT_THAT(heard, HasSubstr(std::string("\r\n\r\n\x8a\0\x81\x03", 8) + "ab!\x88\x02\x03\xe8"));
    EXPECT_THAT(co_await talk(hello + "x\r\nConnection: close\r\n\r\n"), HasSubstr("400"));
    co_return 0;
  });
}

TEST_F(Service, ReadsNothingForThoseWhoLeftBeforeTheirTurn) {
  run_with_service([this]() -> Task<int> {
    for (const std::string method : {"GET", "POST", "HEAD"}) {
      const int client = socket(AF_INET, SOCK_STREAM, 0);
      const sockaddr_in address = {AF_INET, htons(std::uint16_t(port)), {htonl(INADDR_LOOPBACK)}, {}};
      EXPECT_EQ(::connect(client, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
      const std::string request = method + " /left HTTP/1.1\r\n\r\n";
      EXPECT_EQ(write(client, request.data(), request.size()), ssize_t(request.size()));
      close(client);
    }
    co_await fetch({.url = url + "/a"});
    EXPECT_EQ(left, "POST");  // what they change is changed all the same
    co_return 0;
  });
}

TEST_F(Service, KeepsRoomForNewClientsBesideAThousandSilentOnes) {
  run_with_service([this]() -> Task<int> {
    std::vector<Stream> silent;
    for (int i = 0; i < 2100; ++i) {  // each in the middle of a request
      silent.push_back(co_await connect("127.0.0.1", port));
      if (!silent.back()) co_return 0;  // the machine allows less
      co_await silent.back().write("POST /size HTTP/1.1\r\nContent-Length: 2\r\n\r\nx");
    }
    const Time begin = now();
    EXPECT_EQ((co_await fetch({.url = url + "/a"})).body, "GET/a?");
    EXPECT_LT(now() - begin, 3 * second);
    co_return 0;
  });
}

TEST(Loop, DoesWhatWasPromisedBeforeItEnds) {
  int asked[2];
  ASSERT_EQ(pipe(asked), 0);
  ASSERT_EQ(write(asked[1], "x", 1), 1);
  setenv("KIVO_SIGNAL_FD", std::to_string(asked[0]).c_str(), 1);
  bool done = false;
  start_promised([](bool& done) -> Task<> {
    co_await sleep_until(now() + 50);
    done = true;
  }(done));
  const Time begin = now();
  run([]() -> Task<int> {
    co_await sleep_until(never);
    co_return 0;
  }());
  EXPECT_TRUE(done);
  EXPECT_LT(now() - begin, 5 * second);  // and no longer
  end_tasks();
  unsetenv("KIVO_SIGNAL_FD");
  for (int end : asked) close(end);
}

}  // namespace
}  // namespace kivo::guests
