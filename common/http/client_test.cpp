#include "common/http/client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <future>
#include <set>

#include "common/error.h"
#include "common/http/files.h"
#include "common/http/wire.h"
#include "common/mutex.h"
#include "common/temporary.h"

namespace kivo::http {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::StartsWith;

// `count` pieces of `size` bytes, of which nobody knows the total.
struct Pieces : Body::Source {
  Pieces(int count, std::size_t size, std::atomic<int>* taken = nullptr)
      : count(count), piece(size, 'x'), taken(taken) {}
  Task<std::string_view> read() override {
    if (count-- <= 0) co_return "";
    if (taken) ++*taken;
    co_return piece;
  }
  int count;
  std::string piece;
  std::atomic<int>* taken;
};

// Passes everything on to `upstream`.
Handler proxy(const Client& client, const Address& upstream) {
  return [client, upstream](Request& request) -> Task<Response> {
    Request forwarded = request;
    bool upgrade = is_websocket_upgrade(request.headers);
    if (!upgrade) {
      strip_hop_by_hop(forwarded.headers);
      Response response = co_await client.send(upstream, forwarded);
      strip_hop_by_hop(response.headers);
      co_return response;
    }
    auto [response, stream] = co_await client.upgrade(upstream, forwarded);
    if (stream) response.take_over = [stream](const Stream& client) { return tunnel(client, stream); };
    co_return response;
  };
}

Task<std::string> text_of(Client client, Address to, Request request) {
  Response response = co_await client.send(to, request);
  co_return std::to_string(response.status) + " " + co_await response.body.text();
}

TEST(Client, StreamsBothWaysThroughAProxy) {
  TestServer upstream([](Request& request) -> Task<Response> {
    if (request.path() == "/count") {
      std::size_t count = 0;
      for (std::string_view piece; !(piece = co_await request.body.read()).empty();) count += piece.size();
      co_return reply(200, std::to_string(count));
    }
    if (request.path() == "/echo") co_return Response{.body = request.body};
    if (request.path() == "/early") co_return reply(403, "no");
    co_return Response{.headers = {{"x-method", request.method}},
                       .body = Body(std::make_shared<Pieces>(1000, 10'000))};
  });
  Client client;
  TestServer front(proxy(client, upstream.address));
  auto ask = [&](const Request& request) { return front.loops.run(text_of(client, front.address, request)); };
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(ask({.target = "/"}).size(), 10'000'004u);
    EXPECT_EQ(
        ask({.method = "POST", .target = "/count", .body = Body(std::make_shared<Pieces>(1000, 10'000))}),
        "200 10000000");
    EXPECT_EQ(ask({.method = "POST", .target = "/count", .body = Body(std::string(300'000, 'x'))}),
              "200 300000");
    EXPECT_EQ(ask({.method = "POST", .target = "/echo", .body = Body(std::make_shared<Pieces>(100, 10'000))})
                  .size(),
              1'000'004u);
    EXPECT_THAT(
        ask({.method = "POST", .target = "/early", .body = Body(std::make_shared<Pieces>(1000, 10'000))}),
        "403 no");
    EXPECT_EQ(ask({.method = "HEAD", .target = "/"}), "200 ");
  }
}

TEST(Client, ReadsLargeBodiesInLargePieces) {
  static auto count_pieces = [](Body body) -> Task<int> {
    int count = 0;
    while (!(co_await body.read()).empty()) ++count;
    co_return count;
  };
  const std::string large(4 << 20, 'x');
  int up = 0;
  TestServer server([&](Request& request) -> Task<Response> {
    up = co_await count_pieces(request.body);
    co_return reply(200, large);
  });
  auto ask = [](Address to, std::string body) -> Task<int> {
    Response response = co_await Client().send(to, {.method = "POST", .body = std::move(body)});
    co_return co_await count_pieces(response.body);
  };
  EXPECT_LT(server.loops.run(ask(server.address, large)), 1000);
  EXPECT_LT(up, 1000);
}

TEST(Client, HoldsBackASenderThatNobodyReads) {
  std::atomic<int> taken = 0;
  TestServer upstream([&](Request&) -> Task<Response> {
    co_return Response{.body = Body(std::make_shared<Pieces>(10'000, 10'000, &taken))};
  });
  TestServer front(proxy(Client(), upstream.address));
  Wire wire(front.address);
  wire.send("GET / HTTP/1.1\r\n\r\n").read("\r\n\r\n");
  int before;
  do {
    before = taken;
    std::this_thread::sleep_for(50ms);
  } while (taken != before);
  EXPECT_LT(taken, 5'000);
}

TEST(Client, GivesLongUploadsTheirTime) {
  TestServer server([](Request& request) -> Task<Response> {
    std::string text = co_await request.body.text();
    if (request.path() == "/never") co_await request.gone.wait();
    co_return reply(200, text);
  });
  struct Slow : Body::Source {
    int left = 20;
    Task<std::string_view> read() override {
      co_await sleep_for(100ms);
      co_return left-- > 0 ? "x" : "";
    }
  };
  const Client client({.head_time = 1500ms});
  auto ask = [&](const std::string& path) {
    return server.loops.run(text_of(
        client, server.address, {.method = "POST", .target = path, .body = Body(std::make_shared<Slow>())}));
  };
  EXPECT_EQ(ask("/"), "200 " + std::string(20, 'x'));
  EXPECT_THROW(ask("/never"), Error);
}

TEST(Client, JoinsUpgradedConnections) {
  TestServer upstream([](Request& request) -> Task<Response> {
    if (!is_websocket_upgrade(request.headers)) co_return reply(426);
    Response response{.status = 101, .headers = {{"connection", "upgrade"}, {"upgrade", "websocket"}}};
    response.take_over = [](Stream stream) -> Task<> {
      co_await stream.write("hello ");
      for (std::string_view piece; !(piece = co_await stream.read()).empty();) co_await stream.write(piece);
      co_await stream.write(" bye");
    };
    co_return response;
  });
  TestServer front(proxy(Client(), upstream.address));
  Wire wire(front.address);
  wire.send(
      "GET / HTTP/1.1\r\nHost: a\r\nConnection: keep-alive, Upgrade\r\nUpgrade: websocket\r\n\r\nearly");
  EXPECT_THAT(
      wire.read("\r\n\r\n"),
      StartsWith("HTTP/1.1 101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: websocket\r\n"));
  EXPECT_EQ(wire.read("early"), "hello early");
  std::string much(1'000'000, 'y');
  std::thread sender([&] { wire.send(much).end(); });
  EXPECT_EQ(wire.read(), much + " bye");
  sender.join();

  Wire plain(front.address);
  EXPECT_THAT(plain.send("GET / HTTP/1.1\r\n\r\n").read("\r\n\r\n"), StartsWith("HTTP/1.1 426"));
  // An open tunnel doesn't hold up the end of its servers.
  Wire open(front.address);
  open.send("GET / HTTP/1.1\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n").read("hello ");
  front.loops.run(front.server.stop(1h));
  EXPECT_EQ(open.read(), "");
}

TEST(Client, UsesConnectionsAgainUnlessTheyWereClosed) {
  std::atomic<int> peers = 0;
  Handler count = [last = std::make_shared<Address>(), &peers](Request& request) -> Task<Response> {
    if (!(*last == request.peer)) ++peers;
    *last = request.peer;
    co_return reply(200, co_await request.body.text());
  };
  Client client;
  Loops loops(1);
  auto ask = [&](const Address& to) {
    return loops.run(text_of(client, to, {.method = "POST", .body = "x"}));
  };
  TestServer server(count, {.idle_time = 1s});
  for (int i = 0; i < 5; ++i) EXPECT_EQ(ask(server.address), "200 x");
  EXPECT_EQ(peers, 1);
  std::this_thread::sleep_for(2s);  // the server closes it meanwhile
  EXPECT_EQ(ask(server.address), "200 x");
  EXPECT_EQ(peers, 2);
}

TEST(Client, LeavesAServerRoomAfterACrowd) {
  constexpr std::size_t crowd = 80;
  std::atomic<std::size_t> asked = 0;
  Mutex lock;
  std::set<std::string> connections;
  Handler together = [&](Request& request) -> Task<Response> {
    {
      Lock guard(lock);
      connections.insert(request.peer.text());
    }
    const std::size_t all = (asked++ / crowd + 1) * crowd;
    while (asked < all) co_await sleep_for(1ms);
    co_return reply(200, "x");
  };
  const Client client;
  Loops loops(1);
  TestServer server(together);
  for (int round = 0; round < 2; ++round) {
    Tasks tasks;
    for (std::size_t i = 0; i < crowd; ++i)
      tasks.start(loops.next(), "one", [](Client client, Address to) -> Task<> {
        co_await text_of(client, to, {});
      }(client, server.address));
    loops.run(tasks.join());
  }
  EXPECT_GT(connections.size(), crowd);  // some were closed after the first round
}

TEST(Client, SaysWhatWentWrong) {
  // Answers every connection with the same bytes, or listens to the end if there are none.
  Listener listener({"127.0.0.1", 0});
  Address address = listener.address();
  Fd socket = listener.release();
  std::atomic<const char*> answer = "";
  std::thread server([&] {
    while (true) {
      Fd client(::accept(socket.get(), nullptr, nullptr));
      char request[1000];
      if (!client || ::recv(client.get(), request, sizeof request, 0) <= 0) return;
      std::string_view text = answer.load();
      ::send(client.get(), text.data(), text.size(), MSG_NOSIGNAL);
      while (text.empty() && ::recv(client.get(), request, sizeof request, 0) > 0) continue;
    }
  });
  Loops loops(1);
  Client patient, hasty({.head_time = 50ms});
  auto code = [&](const Address& to, const Request& request = {}, bool wait = true) -> std::string {
    try {
      return loops.run(text_of(wait ? patient : hasty, to, request));
    } catch (const Error& error) {
      return error.code();
    }
  };
  const std::pair<const char*, std::string> cases[] = {
      {"HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nabc", "closed"},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n", "closed"},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nx\r\n", "bad_response"},
      {"HTTP/1.1 200 OK\r\nContent-Length: 1\r\nContent-Length: 2\r\n\r\nab", "bad_response"},
      {"SSH-2.0\r\n\r\n", "bad_response"},
      {"HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\n\r\nto the end", "200 to the end"},
      {"HTTP/1.1 304 Not Modified\r\nContent-Length: 9\r\n\r\n", "304 "},
  };
  EXPECT_EQ(code(address, {}, false), "timed_out");
  for (auto& [text, expected] : cases) {
    answer = text;
    EXPECT_EQ(code(address), expected) << text;
  }
  EXPECT_EQ(code(address, {.target = "/ HTTP/1.1\r\nx: "}), "invalid_request");
  Body limited(std::make_shared<Pieces>(100, 10));
  limited.limit(500);
  answer = "";
  EXPECT_EQ(code(address, {.method = "POST", .body = limited}), "body_too_large");
  ::shutdown(socket.get(), SHUT_RDWR);
  server.join();
  socket.reset();
  EXPECT_EQ(code(address), "unreachable");
}

TEST(Files, AreServedFromBelowTheirFolderOnly) {
  Temporary folder;
  std::filesystem::path root = folder / "root";
  std::filesystem::create_directories(root / "assets");
  std::ofstream(folder / "secret") << "secret";
  std::ofstream(root / "index.html") << "<p>";
  std::ofstream(root / "assets/a b.js") << std::string(1'000'000, 'j');
  std::filesystem::create_symlink("../secret", root / "link");

  TestServer server([root](Request& request) { return serve_file(request, root, request.path()); });
  auto ask = [&](const std::string& target, const std::string& headers = "",
                 const std::string& method = "GET") {
    Wire wire(server.address);
    wire.send(method + " " + target + " HTTP/1.1\r\n" + headers + "\r\n").end();
    return wire.read();
  };
  std::string page = ask("/index.html");
  EXPECT_THAT(page, testing::AllOf(HasSubstr("\r\ncontent-type: text/html; charset=utf-8\r\n"),
                                   testing::EndsWith("\r\n\r\n<p>")));
  std::size_t tag = page.find("etag: ") + 6;
  EXPECT_THAT(
      ask("/index.html", "If-None-Match: W/\"x\", " + page.substr(tag, page.find('\r', tag) - tag) + "\r\n"),
      StartsWith("HTTP/1.1 304"));
  EXPECT_GT(ask("/assets/a%20b.js").size(), 1'000'000u);
  EXPECT_THAT(ask("/assets/a%20b.js", "", "HEAD"),
              testing::AllOf(HasSubstr("\r\nContent-Length: 1000000\r\n"), testing::EndsWith("\r\n\r\n")));
  EXPECT_THAT(ask("/index.html", "", "PUT"), StartsWith("HTTP/1.1 405"));
  for (const char* target : {"/", "/assets", "/none", "/../secret", "/%2e%2e/secret", "/..%2Fsecret", "/link",
                             "/index.html%00", "//etc/passwd", "/%2Fetc%2Fpasswd"}) {
    EXPECT_THAT(ask(target), StartsWith("HTTP/1.1 404")) << target;
  }
}

}  // namespace
}  // namespace kivo::http
