/*
 * Sends real requests over loopback through the front proxy to a small service that answers with
 * what it received. `ask` runs one request to its end and gives status and body as one string, so
 * a test compares the whole exchange at once. The fixture's `state_` plays the service that has to
 * be woken: its first start succeeds, later ones fail. Servers and clients share one loop, so
 * nothing on it may block.
 */
#include "runtime/proxy/front.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/async/loops.h"
#include "common/error.h"
#include "common/http/client.h"
#include "common/http/server.h"

namespace kivo::proxy {
namespace {

using namespace std::chrono_literals;
using http::Request;
using http::Response;
using services::ServiceState;
using services::Status;

// A service that tells what it was asked, behind the front proxy.
class FrontTest : public testing::Test {
 protected:
  FrontTest() {
    // Both listeners are opened first, because the routes need the service's address and `ask`
    // needs the proxy's.
    http::Listener service{http::Address{}}, port{http::Address{}};
    front_ = port.address();
    const http::Address address = service.address();
    routes_ = {
        {.prefix = "/realtime/v1/api", .replacement = "/api", .service = address, .host = "tenant.localhost"},
        {.prefix = "/rest/v1", .replacement = "", .service = address, .needs = {state_}},
        {.prefix = "/gone", .replacement = "", .service = {.port = 1}},
        {.prefix = "/compute/v1/length", .replacement = "", .service = address, .function = "length"}};
    service_.serve(std::move(service));
    server_.emplace(loops_, front(routes_, "token", stop_));
    server_->serve(std::move(port));
  }
  ~FrontTest() override {
    state_->set_status(Status::Closed);
    loops_.run(server_->stop(0s));
    loops_.run(service_.stop(0s));
  }

  static Task<Response> answer(Request& request) {
    std::string body =
        request.method + " " + request.target + " " + std::string(request.headers.get("host")) + " " +
        std::string(request.headers.get("x-forwarded-prefix")) + " " +
        std::string(request.headers.get("x-forwarded-for")) + " " + co_await request.body.text();
    // The proxy must keep its token to itself. If it passed the header on, this word would spoil
    // each comparison with a whole answer.
    if (request.headers.find("x-kivo-desktop-token")) body += " token";
    co_return http::reply(201, body);
  }

  // "201 GET / ..."
  std::string ask(const std::string& target, const std::string& body = "",
                  const std::string& token = "token") {
    auto task = [](http::Address to, Request request) -> Task<std::string> {
      Response response = co_await http::Client().send(to, std::move(request));
      co_return std::to_string(response.status) + " " + co_await response.body.text();
    };
    Request request{.method = body.empty() ? "GET" : "POST", .target = target, .body = body};
    request.headers.set("Host", "client");
    request.headers.set("x-kivo-desktop-token", token);
    return loops_.run(task(front_, std::move(request)));
  }

  Signal stop_;
  std::atomic<int> wakes_ = 0;
  std::shared_ptr<ServiceState> state_ = ServiceState::make("rest", [this] {
    if (++wakes_ == 1)
      state_->set_status(Status::Awake);
    else
      state_->fail_start();
  });
  std::vector<services::Route> routes_;
  http::Address front_;
  Loops loops_{1};  // as in the proxy
  http::Server service_{loops_, answer};
  std::optional<http::Server> server_;
};

TEST_F(FrontTest, RewritesRequestsByTheFirstRouteThatFits) {
  EXPECT_EQ(ask("/rest/v1/films?select=%2A", "body"),
            "201 POST /films?select=%2A client /rest/v1 127.0.0.1 body");
  // Without its prefix this target is only ?x, so the proxy has to put a slash before it.
  EXPECT_EQ(ask("/rest/v1?x"), "201 GET /?x client /rest/v1 127.0.0.1 ");
  EXPECT_EQ(ask("/realtime/v1/api/a"), "201 GET /api/a tenant.localhost /realtime/v1/api 127.0.0.1 ");
}

TEST_F(FrontTest, RefusesWhatIsNotForAService) {
  EXPECT_EQ(ask("/rest/v1/films", "", "wrong"), R"(401 {"error":"invalid_desktop_token"})");
  EXPECT_EQ(ask("/rest/v10"), R"(404 {"error":"not_found"})");
  // Dots written as %2e count as dots too, in either case of the letter.
  EXPECT_EQ(ask("/rest/v1/%2e%2E/auth"), R"(400 {"error":"invalid_path"})");
  EXPECT_EQ(ask("/gone"), R"(502 {"error":"unreachable"})");
}

TEST_F(FrontTest, WakesAServiceAndRefusesWhenThatFails) {
  EXPECT_TRUE(ask("/rest/v1/").starts_with("201"));
  EXPECT_TRUE(ask("/rest/v1/").starts_with("201"));
  // The second request found the service awake, so it was not started again.
  EXPECT_EQ(wakes_, 1);
  while (!state_->try_sleep(0s, Status::Asleep))
    std::this_thread::yield();  // until the response has been sent
  // Asleep again, the service needs a second start, which the fixture lets fail.
  EXPECT_EQ(ask("/rest/v1/"), R"(503 {"error":"service_unavailable"})");
}

// The beginning of a body whose rest never comes.
class Stalled : public http::Body::Source {
 public:
  Stalled(size_t size, Signal end) : begin_(size, 'x'), end_(std::move(end)) {}
  Task<std::string_view> read() override {
    // `exchange` gives the old value, so the first read returns the beginning and the next one
    // waits for `end_`.
    if (!std::exchange(begun_, true)) co_return begin_;
    co_await end_.wait();
    co_return "";
  }

 private:
  const std::string begin_;
  const Signal end_;
  bool begun_ = false;
};

TEST_F(FrontTest, GivesAFunctionsPlacesOnlyToThoseWhoDoTheirPart) {
  // One byte of an unfinished body is too little for a place, so those strangers never take one.
  // Two megabytes are more than the one that is waited for, so these do.
  for (const size_t sent : {size_t(1), size_t(1 << 21)}) {  // the second have places, but not for long
    Signal end;
    Tasks strangers;
    for (int i = 0; i < 12; ++i) {
      Request request{.method = "POST",
                      .target = "/compute/v1/length",
                      .body = http::Body(std::make_shared<Stalled>(sent, end))};
      request.headers.set("x-kivo-desktop-token", "token");
      // Makes two clients with six calls each, as many as one client may have at a time. Together
      // they want 12 places where there are 8, so in the second round none is left for `ask`,
      // which comes as a third client.
      request.headers.set("x-forwarded-for", i % 2 ? "1.2.3.4" : "5.6.7.8");
      // The lambda is gone after this statement while its coroutine runs on, so it captures
      // nothing and gets all it needs as parameters.
      strangers.start(loops_.next(), "stranger", [](http::Address to, Request request) -> Task<> {
        co_await http::Client().send(to, std::move(request));
      }(front_, std::move(request)));
    }
    // Time for the strangers to arrive, or `ask` could be served before them and prove nothing.
    std::this_thread::sleep_for(200ms);
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(ask("/compute/v1/length", "hello"), "201 POST / client /compute/v1/length 127.0.0.1 hello");
    EXPECT_LT(std::chrono::steady_clock::now() - begin, sent == 1 ? 1s : 8s);
    end.raise();
    loops_.run(strangers.stop(0s));
  }
}

}  // namespace
}  // namespace kivo::proxy
