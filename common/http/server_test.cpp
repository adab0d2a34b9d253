/*
 * Plays the client with hand-written bytes, so that broken, slow, pipelined and half-sent requests
 * reach a running server exactly as they stand here. A test starts a TestServer with a small
 * handler, opens Wires to its address and compares the text that comes back. Reading with a text
 * returns what has arrived up to that text, and reading without one goes on until the server
 * closes, so a bare read() also checks that the connection ends. The last two tests need no server
 * and look at how a Listener gets its port.
 */
#include "common/http/server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <atomic>
#include <fstream>
#include <future>
#include <random>
#include <thread>
#include <vector>

#include "common/error.h"
#include "common/fd.h"
#include "common/http/lent_port.h"
#include "common/http/socket.h"
#include "common/http/wire.h"

namespace kivo::http {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Answers with what it received: "POST /path [a=1] body".
Task<Response> echo(Request& request) {
  // Names keep their spelling and headers their order, so a test sees any change the server makes
  // to them. The "] " before the body lets a test wait for the end of an answer, as with read("]
  // abc").
  std::string text = request.method + " " + request.target + " [";
  for (auto [name, value] : request.headers) text.append(name).append("=").append(value).append(";");
  text += "] " + co_await request.body.text();
  co_return reply(200, text);
}

TEST(Server, RefusesWhatOthersMightReadOtherwise) {
  std::atomic<int> answered = 0;
  TestServer server([&](Request& request) -> Task<Response> {
    std::string body = co_await request.body.text();
    // Counted only after the whole body was read. A fault inside a chunk may show up when the
    // handler is already running, and must stop it at text().
    ++answered;
    co_return reply(200, body);
  });
  struct Case {
    const char* fault;
    std::string request;
    int status;
  };
  // Neither ends with the empty line, so a case can add headers and has to close the head itself.
  const std::string post = "POST / HTTP/1.1\r\nHost: a\r\n", get = "GET / HTTP/1.1\r\nHost: a\r\n";
  const std::string chunked = post + "Transfer-Encoding: chunked\r\n\r\n";
  const Case cases[] = {
      {"length and chunks", post + "Content-Length: 4\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", 400},
      {"chunks and length", post + "Transfer-Encoding: chunked\r\nContent-Length: 4\r\n\r\n0\r\n\r\n", 400},
      {"two lengths", post + "Content-Length: 4\r\nContent-Length: 5\r\n\r\nabcde", 400},
      {"the same length twice", post + "Content-Length: 4\r\nContent-Length: 4\r\n\r\nabcd", 400},
      {"a list of lengths", post + "Content-Length: 4, 4\r\n\r\nabcd", 400},
      {"a length with a sign", post + "Content-Length: +4\r\n\r\nabcd", 400},
      {"a negative length", post + "Content-Length: -1\r\n\r\n", 400},
      {"a length beyond all numbers", post + "Content-Length: 99999999999999999999999\r\n\r\n", 400},
      {"an unknown encoding", post + "Transfer-Encoding: xchunked\r\n\r\n0\r\n\r\n", 400},
      {"two encodings", post + "Transfer-Encoding: gzip, chunked\r\n\r\n0\r\n\r\n", 400},
      {"chunked twice", post + "Transfer-Encoding: chunked\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n",
       400},
      {"chunks in HTTP/1.0", "POST / HTTP/1.0\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", 400},
      {"a folded header", get + "A: b\r\n c\r\n\r\n", 400},
      {"a fold of nothing", get + "A:\r\n\tb\r\n\r\n", 400},
      {"a fold before the first header", "GET / HTTP/1.1\r\n Host: a\r\n\r\n", 400},
      {"bare line feeds", "GET / HTTP/1.1\nHost: a\n\n", 400},
      {"a bare line feed in a header", get + "A: b\nTransfer-Encoding: chunked\r\n\r\n", 400},
      {"a bare carriage return", get + "A: b\rc\r\n\r\n", 400},
      {"an end without its line feed", get + "\r\r\n\r\n", 400},
      {"a zero byte", get + "A: b" + std::string(1, '\0') + "\r\n\r\n", 400},
      {"a space before the colon", post + "Content-Length : 4\r\n\r\nabcd", 400},
      {"a header without a name", get + ": b\r\n\r\n", 400},
      {"a header without a colon", get + "A\r\n\r\n", 400},
      {"two spaces in the first line", "GET  / HTTP/1.1\r\nHost: a\r\n\r\n", 400},
      {"a space in the target", "GET /a b HTTP/1.1\r\nHost: a\r\n\r\n", 400},
      {"no HTTP at all", std::string("\x16\x03\x01\x02\x00\x01\x00\x01", 8) + "\r\n\r\n", 400},
      {"another version", "GET / HTTP/2.0\r\nHost: a\r\n\r\n", 400},
      {"a chunk without a size", chunked + "x\r\n\r\n", 400},
      {"a chunk longer than it said", chunked + "3\r\nabcdef\r\n0\r\n\r\n", 400},
      {"a chunk beyond all numbers", chunked + "fffffffffffffffff\r\nabc\r\n0\r\n\r\n", 400},
      {"a chunk with a bare line feed", chunked + "3\nabc\r\n0\r\n\r\n", 400},
      {"a switch to WebSocket with a body",
       post + "Connection: upgrade\r\nUpgrade: websocket\r\nContent-Length: 4\r\n\r\nabcd", 400},
      {"a long head", get + "A: " + std::string(40'000, 'b') + "\r\n\r\n", 431},
      {"a long target", "GET /" + std::string(40'000, 'b') + " HTTP/1.1\r\n\r\n", 431},
      {"many headers",
       get +
           [] {
             // 10,000 headers of 6 bytes are 60,000 bytes, beyond the 32,768 of the default
             // head_size, though no single one is long.
             std::string many;
             for (int i = 0; i < 10'000; ++i) many += "A: b\r\n";
             return many;
           }() +
           "\r\n",
       431},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.fault);
    // A new connection for each case, as a refusal closes the one it came on.
    Wire wire(server.address);
    // Whole, and with something behind it that must not pass as a request of its own.
    wire.send(each.request + "GET /smuggled HTTP/1.1\r\nHost: a\r\n\r\n").end();
    std::string answer = wire.read();
    // Read to the end of the connection, so nothing that the server might say later is missed.
    EXPECT_THAT(answer, StartsWith("HTTP/1.1 " + std::to_string(each.status) + " "));
    EXPECT_THAT(answer, HasSubstr("\r\nConnection: close\r\n"));
    // The search begins at 1 to pass over the status line at 0. Another one would be the answer to
    // /smuggled.
    EXPECT_EQ(answer.find("HTTP/1.1", 1), answer.npos) << answer;
    // In pieces as small as they get.
    if (each.request.size() < 200) {
      // end() isn't called here, so the refusal has to come from the bytes alone. The added empty
      // line ends the head for the case of bare line feeds, which has no CRLF of its own. The
      // limit of 200 leaves out the cases of 40,000 bytes and more, which would need a call for
      // each byte.
      Wire slow(server.address);
      for (char byte : each.request + "\r\n\r\n") slow.send({&byte, 1});
      EXPECT_THAT(slow.read(), StartsWith("HTTP/1.1 " + std::to_string(each.status) + " "));
    }
  }
  // Counts the /smuggled requests too: had one been taken for a request, its handler would have
  // got here.
  EXPECT_EQ(answered, 0);
}

TEST(Server, GivesRequestsAsTheyCame) {
  TestServer server(echo);
  struct Case {
    std::string request, answer;
  };
  // Escapes, dots, an absolute target and repeated headers come through untouched. An empty line
  // before the request is skipped, and a chunk's extension and the trailer are dropped. Chunk
  // sizes are hexadecimal: 3 and A give 3 + 10 = 13 bytes of body.
  const Case cases[] = {
      {"GET /a%2Fb/../c?x=%20 HTTP/1.1\r\nhOST: a\r\nhost: b\r\nCookie: 1\r\nCookie: 2\r\n\r\n",
       "GET /a%2Fb/../c?x=%20 [hOST=a;host=b;Cookie=1;Cookie=2;] "},
      {"GET http://a:1/b HTTP/1.1\r\nHost: c\r\n\r\n", "GET http://a:1/b [Host=c;] "},
      {"\r\nPOST / HTTP/1.1\r\nContent-Length: 3\r\n\r\nabc", "POST / [Content-Length=3;] abc"},
      {"POST / HTTP/1.1\r\nTransfer-Encoding: "
       "chunked\r\n\r\n3;x=\"y\"\r\nabc\r\nA\r\n0123456789\r\n0\r\nTrailer: x\r\n\r\n",
       "POST / [Transfer-Encoding=chunked;] abc0123456789"},
  };
  std::string all;
  Wire pieces(server.address), together(server.address);
  for (const Case& each : cases) {
    all += each.request;
    // One connection for the four requests, each sent only when the one before it has been
    // answered. A byte left over or taken too many would spoil the next.
    for (char byte : each.request) pieces.send({&byte, 1});
    EXPECT_THAT(pieces.read(each.answer), StartsWith("HTTP/1.1 200 OK\r\n"));
  }
  // The same requests in one go: the server has to find where each ends and answer in their order.
  together.send(all);
  for (const Case& each : cases) EXPECT_THAT(together.read(each.answer), StartsWith("HTTP/1.1 200 OK\r\n"));
}

TEST(Server, KeepsOrClosesConnectionsAsAsked) {
  TestServer server([](Request& request) -> Task<Response> {
    if (request.path() == "/stream") {
      struct Numbers : Body::Source {
        int next = 1;
        Task<std::string_view> read() override {
          // Gives "1", "2" and "3" while next goes from 1 to 4, then an empty piece, which ends
          // the body. The views point into a literal, so they outlast the call.
          co_return next < 4 ? std::string_view("123").substr(next++ - 1, 1) : "";
        }
      };
      co_return Response{.body = Body(std::make_shared<Numbers>())};
    }
    co_return reply(request.path() == "/none" ? 204 : 200, request.path() == "/none" ? "" : "text");
  });
  // end() tells the server that no further request comes. Without it read() would wait on
  // connections that are kept open.
  auto ask = [&](const std::string& first_line, const std::string& headers = "") {
    Wire wire(server.address);
    wire.send(first_line + "\r\n" + headers + "\r\n").end();
    return wire.read();
  };
  // HTTP/1.1 keeps connections unless told otherwise, so the answer says nothing about it.
  EXPECT_THAT(ask("GET / HTTP/1.1"), AllOf(HasSubstr("\r\nContent-Length: 4\r\n"), EndsWith("\r\n\r\ntext"),
                                           Not(HasSubstr("Connection"))));
  // The length is that of the text a GET would get, but no body follows.
  EXPECT_THAT(ask("HEAD / HTTP/1.1"), AllOf(HasSubstr("\r\nContent-Length: 4\r\n"), EndsWith("\r\n\r\n")));
  EXPECT_THAT(ask("GET /none HTTP/1.1"), AllOf(StartsWith("HTTP/1.1 204 No Content\r\n"),
                                               Not(HasSubstr("Length")), EndsWith("\r\n\r\n")));
  EXPECT_THAT(ask("GET / HTTP/1.1", "Connection: close\r\n"), HasSubstr("\r\nConnection: close\r\n"));
  // In HTTP/1.0 it is the other way round: the connection closes unless the client asks to keep
  // it, and the answer confirms either choice.
  EXPECT_THAT(ask("GET / HTTP/1.0"), HasSubstr("\r\nConnection: close\r\n"));
  EXPECT_THAT(ask("GET / HTTP/1.0", "Connection: keep-alive\r\n"),
              HasSubstr("\r\nConnection: keep-alive\r\n"));
  // The length isn't known beforehand, so each piece becomes a chunk: size 1, then its digit. The
  // chunk of size 0 marks the end.
  EXPECT_THAT(ask("GET /stream HTTP/1.1"),
              AllOf(HasSubstr("\r\nTransfer-Encoding: chunked\r\n"),
                    EndsWith("\r\n\r\n1\r\n1\r\n1\r\n2\r\n1\r\n3\r\n0\r\n\r\n")));
  // HTTP/1.0 has no chunks. Only the close of the connection tells where this body ends.
  EXPECT_THAT(ask("GET /stream HTTP/1.0"), AllOf(Not(HasSubstr("chunked")), EndsWith("\r\n\r\n123")));
}

TEST(Server, LimitsBodiesWhileTheyAreRead) {
  Router router;
  // The last argument is the most bytes a body may have: 10 here, 1,048,576 for /long.
  router.on("POST", "/short", echo, 10).on("POST", "/long", echo, 1 << 20);
  router.on("POST", "/unread", [](Request&) -> Task<Response> { co_return reply(200, "unread"); });
  TestServer server(router);
  // Leaves the sending side open, so the server can't take an end of input for the end of the
  // body.
  auto post = [&](const std::string& path, const std::string& framing, const std::string& body) {
    Wire wire(server.address);
    wire.send("POST " + path + " HTTP/1.1\r\n" + framing + "\r\n\r\n" + body);
    return wire;
  };
  std::string large(100'000, 'x');
  EXPECT_THAT(post("/short", "Content-Length: 10", "0123456789").read("] 0123456789"),
              StartsWith("HTTP/1.1 200"));
  EXPECT_THAT(post("/short", "Content-Length: 11", "0123456789a").read("exceeded"),
              StartsWith("HTTP/1.1 413"));
  // b is 11, one more than allowed. The last chunk is never sent, so the refusal must come from
  // counting on arrival.
  EXPECT_THAT(post("/short", "Transfer-Encoding: chunked", "b\r\n0123456789a\r\n").read(),
              StartsWith("HTTP/1.1 413"));
  EXPECT_THAT(post("/long", "Content-Length: 100000", large).read("] " + large), StartsWith("HTTP/1.1 200"));

  // Who waits for leave gets it when somebody reads, and only then.
  Wire patient = post("/short", "Expect: 100-continue\r\nContent-Length: 3", "");
  // Only the head has been sent so far. The handler's call of text() is what brings out the 100.
  EXPECT_EQ(patient.read("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
  EXPECT_THAT(patient.send("abc").read("] abc"), StartsWith("HTTP/1.1 200"));
  // The announced 11 bytes are already too many, so the first line is the 413, with no leave given
  // before it.
  EXPECT_THAT(post("/short", "Expect: 100-continue\r\nContent-Length: 11", "").read(),
              StartsWith("HTTP/1.1 413"));
  // This handler never reads, so its response comes without a 100 before it. The connection then
  // closes, as read() shows by returning.
  EXPECT_THAT(post("/unread", "Expect: 100-continue\r\nContent-Length: 3", "").read(),
              StartsWith("HTTP/1.1 200"));

  // An unread body that has come with the head doesn't cost the connection; one that is still coming does,
  // but its sender sees the response.
  Wire again = post("/unread", "Content-Length: 3", "abc");
  again.read("unread");
  // Works only if the three unread bytes were skipped. Otherwise the next request would begin with
  // "abcPOST".
  EXPECT_THAT(again.send("POST /unread HTTP/1.1\r\n\r\n").read("unread"), StartsWith("HTTP/1.1 200"));
  EXPECT_THAT(post("/unread", "Content-Length: 100000", large).read(), EndsWith("unread"));
}

TEST(Server, EndsSlowAndSilentClients) {
  TestServer server(echo, {.head_time = 400ms, .idle_time = 400ms});
  auto say = [&](std::string_view text) {
    Wire wire(server.address);
    wire.send(text);
    return wire;
  };
  // Four ways to stall: nothing sent, half a first line, a whole request with none after it, and 3
  // of 10 bytes of a body.
  Wire silent = say(""), slow_head = say("GET / HT"), idle = say("GET / HTTP/1.1\r\n\r\n"),
       slow_body = say("POST / HTTP/1.1\r\nContent-Length: 10\r\n\r\nabc");
  // Who never began a request is closed without a word. Who stopped within one is told 408.
  EXPECT_EQ(silent.read(), "");
  EXPECT_THAT(slow_head.read(), StartsWith("HTTP/1.1 408"));
  EXPECT_THAT(slow_body.read(), StartsWith("HTTP/1.1 408"));
  // The end of the text matters too: after the answer the idle connection closes without a 408
  // behind it.
  EXPECT_THAT(idle.read(), AllOf(StartsWith("HTTP/1.1 200"), EndsWith("[] ")));
}

TEST(Server, TellsHandlersThatTheirClientHasGone) {
  // Set only in the catch below, so the test goes on only once the handler has been woken with an
  // Error.
  std::promise<std::string> outcome;
  TestServer server([&](Request& request) -> Task<Response> {
    try {
      co_await until(request.gone, sleep_for(1h));
    } catch (const Error& error) {
      outcome.set_value(error.code());
    }
    co_return reply(200);
  });
  Wire wire(server.address);
  wire.send("GET / HTTP/1.1\r\n\r\n");
  wire.close();
  EXPECT_EQ(outcome.get_future().get(), "cancelled");
}

TEST(Server, AnswersFailuresOfHandlersAndServesOn) {
  TestServer server([](Request&) -> Task<Response> {
    throw Error("no disk");
    // Never reached, but it makes the lambda a coroutine: the error is thrown while the task runs,
    // not by the call that creates it.
    co_return reply(200);
  });
  testing::internal::CaptureStderr();
  Wire wire(server.address);
  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(wire.send("GET /a?secret HTTP/1.1\r\n\r\n").read("Internal Server Error"),
                StartsWith("HTTP/1.1 500"));
    // The words come twice, in the status line and in the body. Taking the second leaves the
    // connection at the start of the next response.
    wire.read("Internal Server Error");
  }
  // One line for each failure, with the path but without the query, whose "secret" must not get
  // into the log.
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "GET /a: no disk\nGET /a: no disk\n");
}

TEST(Server, StopsAfterTheRequestsInProgress) {
  // Declared before the server, as is the counter, so they outlive the handlers that refer to
  // them.
  Signal proceed;
  std::atomic<int> begun = 0;
  auto server = std::make_unique<TestServer>([&](Request& request) -> Task<Response> {
    // Wakes the test only at the second request. If it sleeps in wait(0), it then finds 2 and
    // passes wait(1) at once; if it came when the count was 1, it passes wait(0) and sleeps in
    // wait(1).
    if (++begun == 2) begun.notify_all();
    if (request.path() == "/stuck") co_await sleep_for(1h);
    co_await proceed.wait();
    co_return reply(200, "done");
  });
  Wire idle(server->address), busy(server->address), stuck(server->address);
  busy.send("GET / HTTP/1.1\r\n\r\n");
  stuck.send("GET /stuck HTTP/1.1\r\n\r\n");
  begun.wait(0);
  begun.wait(1);
  // run() blocks until stop() is done, so each stop gets a thread of its own. `grace` is copied
  // because it is gone when this lambda returns.
  auto stop = [&](Duration grace) {
    return std::async(std::launch::async, [&, grace] { server->loops.run(server->server.stop(grace)); });
  };
  auto patient = stop(1h);
  // Returns once stopping has begun, so the refused connection below doesn't race with it.
  EXPECT_EQ(idle.read(), "");
  EXPECT_THROW(Wire{server->address}, Error);
  // Frees only `busy`. `stuck` is still in its sleep of an hour and hasn't come to this signal.
  proceed.raise();
  EXPECT_THAT(busy.read(), AllOf(HasSubstr("Connection: close"), EndsWith("done")));
  // A second stop may overtake the first: its grace of 0s aborts `stuck`, after which both return.
  auto hasty = stop(0s);
  EXPECT_EQ(stuck.read(), "");
  hasty.get();
  patient.get();
}

TEST(Server, OutlivesExhaustedDescriptorsAndClosesWhatIsTooMany) {
  TestServer server(echo, {.connections = 4});
  // True if a new client is served. Its connection is closed again when the call returns.
  auto works = [&] {
    return Wire(server.address).send("GET / HTTP/1.1\r\n\r\n").read("[] ").starts_with("HTTP/1.1 200");
  };
  ASSERT_TRUE(works());

  Wire waiting(server.address);
  waiting.send("GET / HTTP/1.1\r\n\r\n").read("[] ");
  rlimit before;
  ::getrlimit(RLIMIT_NOFILE, &before);
  testing::internal::CaptureStderr();
  std::vector<Fd> taken;
  {
    // Made before the descriptors run out, since connecting needs no further one. Client and
    // server share the limit of this process.
    Fd client(::socket(AF_INET, SOCK_STREAM, 0));
    // Lowers only the soft limit. The hard one stays, so that the old value can be set again
    // below.
    rlimit few = {64, before.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &few);
    // Takes what is left below 64. The first dup() that fails gives an empty Fd, which ends the
    // loop.
    while (taken.emplace_back(::dup(0))) {
    }
    sockaddr_in target = {AF_INET, htons(server.address.port), {htonl(INADDR_LOOPBACK)}, {}};
    // The system completes the connection by itself, before anybody accepts it. The server then
    // fails to accept for want of a descriptor.
    ASSERT_EQ(::connect(client.get(), reinterpret_cast<sockaddr*>(&target), sizeof target), 0);
    // While stderr is captured it is a file, and its size grows when the server reports the
    // failure. Looking at it takes no descriptor.
    struct stat said = {};
    while (said.st_size == 0) ::fstat(2, &said);
    std::this_thread::sleep_for(120ms);  // for more failures to accept it, which are told once
  }
  taken.clear();
  ::setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_TRUE(works());
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              AllOf(StartsWith("Can't accept connections on 127.0.0.1:"), EndsWith("Too many open files\n")));

  // Requests in progress keep their places.
  std::vector<Wire> busy;
  // Each 100 shows that a handler is waiting for its byte, so the four places are taken by
  // requests in progress. The idle `waiting` has to give way for that.
  for (int i = 0; i < 4; ++i)
    busy.emplace_back(server.address)
        .send("POST / HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 1\r\n\r\n")
        .read("\r\n\r\n");
  // With nobody idle or stalled to replace, the fifth client isn't served.
  EXPECT_FALSE(works());
  for (Wire& wire : busy) EXPECT_THAT(wire.send("a").read("] a"), StartsWith("HTTP/1.1 200"));
}

TEST(Server, ServesNewClientsInPlaceOfIdleOnes) {
  TestServer server(echo, {.connections = 4});
  std::vector<Wire> idle;
  for (int i = 0; i < 20; ++i) {
    // Clients stay open in turn with nothing sent and with half a head. Twenty of them share four
    // places, yet a complete request gets through after each.
    idle.emplace_back(server.address).send(i % 2 ? "GET / HTTP/1.1\r\n" : "");
    EXPECT_THAT(Wire(server.address).send("GET / HTTP/1.1\r\n\r\n").read("[] "), StartsWith("HTTP/1.1 200"))
        << i;
  }
}

TEST(Server, ServesNewClientsInPlaceOfThoseWhoStopInTheMiddle) {
  // Both places are held by clients who stop after 3 of 10 bytes. With 20s of idle_time, being
  // served within 15s shows that one was displaced and didn't just time out.
  TestServer server(echo, {.connections = 2, .idle_time = 20s});
  Wire first(server.address), second(server.address);
  for (Wire* wire : {&first, &second}) wire->send("POST / HTTP/1.1\r\nContent-Length: 10\r\n\r\nabc");
  const auto begin = std::chrono::steady_clock::now();
  // Tried again and again, because a client has to be silent for a while before it counts as
  // stalled.
  while (!Wire(server.address).send("GET / HTTP/1.1\r\n\r\n").read("[] ").starts_with("HTTP/1.1 200"))
    std::this_thread::sleep_for(50ms);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 15s);
}

TEST(Server, WhoHoldsMostConnectionsGivesWay) {
  const auto upgrade = [](Request& request) -> Task<Response> {
    if (!is_websocket_upgrade(request.headers)) co_return reply(200);
    Response response;
    response.status = 101;
    // Holds the connection until the client sends something or leaves, so upgraded connections
    // keep their places.
    response.take_over = [](Stream stream) -> Task<> { co_await stream.read(); };
    co_return response;
  };
  TestServer server(upgrade, {.connections = 6, .holder = [](const Request& request) {
                                const std::string host(request.headers.get("host"));
                                // The first letter is the target and the whole host the client:
                                // "a2" is held for a by a2.
                                return Holder{host.substr(0, 1), host};
                              }});
  const auto listen = [&](const std::string& host) {
    Wire wire(server.address);
    wire.send("GET / HTTP/1.1\r\nUpgrade: websocket\r\nConnection: upgrade\r\nHost: " + host + "\r\n\r\n");
    EXPECT_THAT(wire.read("\r\n\r\n"), StartsWith("HTTP/1.1 101")) << host;
    return wire;
  };
  std::vector<Wire> held;  // the project b has one, and of a's clients one has most
  // Fills the six places: b has one and a has five, three of them a2's.
  for (const char* host : {"b1", "a1", "a2", "a2", "a2", "a3"}) held.push_back(listen(host));
  // b2 makes the server look at a, with 5 against 1, and there at a2 with 3, whose oldest is
  // held[2]. For a4 it is 4 against 2, and a2 still leads with 2, so held[3] goes.
  const Wire b2 = listen("b2"), a4 = listen("a4");
  for (int ended : {2, 3}) EXPECT_EQ(held[ended].read(), "") << ended;
  // Not readable means neither closed nor sent anything.
  for (int kept : {0, 1, 4, 5}) EXPECT_EQ(held[kept].readable(), false) << kept;
}

TEST(Server, KeepsDescriptorsBackForOtherWork) {
  TestServer server(echo);
  rlimit before;
  ::getrlimit(RLIMIT_NOFILE, &before);
  const rlimit few = {400, before.rlim_max};
  ::setrlimit(RLIMIT_NOFILE, &few);
  std::vector<Wire> idle;
  // Both ends are in this process, so 150 clients could take 300 descriptors. With the 100 below
  // that makes 400, the whole limit, before the standard streams are counted. The dup() calls
  // succeed only if the server holds fewer connections.
  for (int i = 0; i < 150; ++i) idle.emplace_back(server.address);
  EXPECT_THAT(Wire(server.address).send("GET / HTTP/1.1\r\n\r\n").read("[] "), StartsWith("HTTP/1.1 200"));
  std::vector<Fd> files;
  for (int i = 0; i < 100; ++i) EXPECT_TRUE(files.emplace_back(::dup(0))) << i;
  files.clear();
  ::setrlimit(RLIMIT_NOFILE, &before);
}

TEST(Listener, FindsAPortWhenTheSystemLendsNone) {
  // A thread of its own, because unshare() changes the network of the calling thread only. The
  // rest of the program stays where it is.
  std::thread([] {  // with a network of its own
    if (::unshare(CLONE_NEWNET) != 0) GTEST_SKIP() << "only root can take a network's ports";
    const Fd any(::socket(AF_INET, SOCK_DGRAM, 0));
    ifreq loopback = {.ifr_ifrn = {"lo"}, .ifr_ifru = {.ifru_flags = IFF_UP}};
    ASSERT_EQ(::ioctl(any.get(), SIOCSIFFLAGS, &loopback), 0);
    std::ofstream("/proc/sys/net/ipv4/ip_local_port_range") << "50000 50001";
    // The three stay bound together: the first two use up 50000 and 50001, so the third has to
    // find a port outside the range.
    const Listener first({"127.0.0.1", 0}), second({"127.0.0.1", 0}), third({"127.0.0.1", 0});
    EXPECT_GE(second.address().port, 50000);
    EXPECT_LT(third.address().port, 50000);
  })
      .join();
}

TEST(Listener, WaitsForAPortThatAConnectionHas) {
  const Listener peer({"127.0.0.1", 0});
  const auto connect = [&] {
    Fd client(::socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in own = {AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    // Between 10,000 and 29,999, drawn again until one is free.
    do own.sin_port = htons(10'000 + std::random_device()() % 20'000);  // which others aren't lent meanwhile
    while (::bind(client.get(), reinterpret_cast<sockaddr*>(&own), sizeof own) != 0);
    const auto endpoint = to_endpoint(peer.address());
    EXPECT_EQ(::connect(client.get(), endpoint.data(), endpoint.size()), 0);
    return client;
  };
  Fd client = connect();
  // A Listener made from a bound socket tells its address, here the client's own end. It gets a
  // duplicate, as it closes what it holds.
  const Address lent = Listener(Fd(::dup(client.get()))).address();
  // The constructor doesn't wait: while the connection has the port, it throws.
  EXPECT_THROW(Listener{lent}, Error);
  std::thread end([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    const linger at_once = {.l_onoff = 1, .l_linger = 0};  // keeps nothing for a minute
    ::setsockopt(client.get(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
    // Closes the connection while listen() below is already waiting for its port. The test must
    // not touch `client` before join().
    client = Fd();
  });
  Loops loop(1);
  EXPECT_EQ(loop.run(listen(lent)).address(), lent);
  end.join();
  // This port is held by a listener, not by a connection, so waiting for it ends in an error.
  EXPECT_THROW(loop.run(listen(peer.address())), Error);  // another program's, for all we know
}

}  // namespace
}  // namespace kivo::http
