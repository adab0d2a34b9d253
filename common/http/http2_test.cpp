#include <gmock/gmock.h>

#include <atomic>
#include <map>

#include "common/async/signal.h"
#include "common/http/wire.h"

namespace kivo::http {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::Pair;
using Fields = std::vector<std::pair<std::string, std::string>>;

constexpr char headers = 1, data = 0, reset = 3, settings = 4, window = 8;
constexpr char end_stream = 1, end_headers = 4;

std::string number(std::uint32_t value, int bytes = 4) {
  std::string text;
  while (bytes-- > 0) text += char(value >> 8 * bytes);
  return text;
}

std::string frame(char kind, char flags, std::uint32_t stream, const std::string& content = "") {
  return number(content.size(), 3) + kind + flags + number(stream) + content;
}

std::string request(std::uint32_t stream, const Fields& fields, bool has_body = false) {
  std::string block;
  for (const auto& [name, value] : fields)
    block += '\0' + std::string(1, char(name.size())) + name + char(value.size()) + value;
  return frame(headers, end_headers | (has_body ? 0 : end_stream), stream, block);
}

Fields get(std::string path, Fields more = {}) {
  Fields fields = {
      {":method", "GET"}, {":scheme", "http"}, {":authority", "here"}, {":path", std::move(path)}};
  fields.insert(fields.end(), more.begin(), more.end());
  return fields;
}

struct Client : Wire {
  explicit Client(const Address& address) : Wire(address) {
    send("PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n" + frame(settings, 0, 0));
  }

  // The bodies of as many responses, by their streams; "reset" for one that was.
  std::map<int, std::string> answers(std::size_t count) {
    std::map<int, std::string> bodies;
    for (std::size_t ended = 0; ended < count;) {
      std::string head = read_exactly(9);
      if (head.size() < 9) break;
      const auto byte = [&](int at) { return static_cast<unsigned char>(head[at]); };
      const std::string content = read_exactly(byte(0) << 16 | byte(1) << 8 | byte(2));
      const int stream = byte(7) << 8 | byte(8);
      if (head[3] == data) bodies[stream] += content;
      if (head[3] == reset) bodies[stream] += "reset";
      ended += head[3] == reset || ((head[3] == data || head[3] == headers) && (head[4] & end_stream));
    }
    return bodies;
  }
};

TEST(Http2, AnswersRequestsSideBySide) {
  const auto echo = [](Request& request) -> Task<Response> {
    if (request.path() == "/slow") co_await sleep_for(50ms);
    co_return reply(200, request.method + " " + request.target + " " +
                             std::string(request.headers.get("host")) + " " +
                             std::string(request.headers.get("cookie")) + " " + co_await request.body.text());
  };
  TestServer server(echo, {.http2 = true, .head_size = 1000});
  Client client(server.address);
  const Fields post = {{":method", "POST"}, {":scheme", "http"}, {":authority", "here"}, {":path", "/"}};
  client.send(request(1, get("/slow")) + request(3, get("/b", {{"cookie", "a=1"}, {"cookie", "b=2"}})) +
              request(5, post, true) + frame(data, 0, 5, "one ") + frame(data, end_stream, 5, "two") +
              request(7, get("/", {{"host", "elsewhere"}})) +
              request(9, get("/", {{"x", std::string(100, 'x')}, {"y", std::string(100, 'y')}})));
  EXPECT_THAT(client.answers(5),
              ElementsAre(Pair(1, "GET /slow here  "), Pair(3, "GET /b here a=1; b=2 "),
                          Pair(5, "POST / here  one two"), Pair(7, "Bad Request"), Pair(9, "GET / here  ")));
  EXPECT_EQ(Wire(server.address)
                .send("GET /c HTTP/1.1\r\nHost: h\r\nConnection: close\r\n\r\n")
                .read()
                .substr(0, 15),
            "HTTP/1.1 200 OK");
}

TEST(Http2, SendsLongBodiesAsTheClientHasRoom) {
  const std::string body(200'000, 'b');
  TestServer server([&](Request&) -> Task<Response> { co_return reply(200, body); }, {.http2 = true});
  Client client(server.address);
  client.send(request(1, get("/")) + frame(window, 0, 0, number(1 << 20)) +
              frame(window, 0, 1, number(1 << 20)));
  EXPECT_EQ(client.answers(1)[1].size(), body.size());
}

// Some clients take a reset for a failure even where it comes behind a whole response.
TEST(Http2, LetsClientsEndABodyThatNobodyReads) {
  TestServer server([](Request&) -> Task<Response> { co_return reply(413, "too large"); }, {.http2 = true});
  Client client(server.address);
  const Fields post = {{":method", "POST"}, {":scheme", "http"}, {":authority", "here"}, {":path", "/"}};
  client.send(request(1, post, true) + frame(data, 0, 1, "some"));
  EXPECT_THAT(client.answers(1), ElementsAre(Pair(1, "too large")));
  client.send(frame(data, end_stream, 1, "more") + request(3, get("/")));
  EXPECT_THAT(client.answers(1), ElementsAre(Pair(3, "too large")));
}

TEST(Http2, CountsResetRequestsUntilTheirWorkHasEnded) {
  std::atomic<int> running = 0, most = 0;
  Signal enough;
  TestServer server(
      [&](Request&) -> Task<Response> {
        most = std::max(most.load(), ++running);
        co_await enough.wait();
        --running;
        co_return reply(200);
      },
      {.http2 = true});
  Client client(server.address);
  for (int stream = 1; stream < 1000; stream += 2)
    client.send(request(stream, get("/")) + frame(reset, 0, stream, number(8)));
  client.send(request(1001, get("/")));
  client.answers(1);
  EXPECT_EQ(most, 100);
  enough.raise();
}

}  // namespace
}  // namespace kivo::http
