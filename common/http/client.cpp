#include "common/http/client.h"

#include <algorithm>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/dispatch.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <cstdio>
#include <map>

#include "common/async/loops.h"
#include "common/clock.h"
#include "common/error.h"
#include "common/fd.h"
#include "common/http/parser.h"
#include "common/http/socket.h"
#include "common/mutex.h"

namespace kivo::http {

using asio::ip::tcp;
using Clock = std::chrono::steady_clock;

namespace {

constexpr auto result = asio::as_tuple(asio::use_awaitable);
constexpr std::size_t largest_head = 64 * 1024;
constexpr std::size_t sent_at_once = 16 * 1024;  // of a body, before the response is read
constexpr std::size_t most_idle = 64;  // for each address: a server may have no room for others meanwhile

}  // namespace

// Unused connections, of any thread, by address.
struct Client::State : std::enable_shared_from_this<State> {
  struct Idle {
    Fd socket;
    Clock::time_point since;
  };

  explicit State(ClientOptions options) : options(options) {}

  // Empty when there is none that the server has kept open.
  Fd take(const Address& address) {
    Lock lock(mutex);
    auto unused = idle.find(address.text());
    while (unused != idle.end() && !unused->second.empty()) {
      Fd socket = std::move(unused->second.back().socket);
      unused->second.pop_back();
      char byte;
      if (::recv(socket.get(), &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0 && errno == EAGAIN) return socket;
    }
    return {};
  }

  void keep(const Address& address, Fd socket, const Executor& executor) {
    Lock lock(mutex);
    auto& unused = idle[address.text()];
    if (unused.size() == most_idle) return;
    unused.push_back({std::move(socket), Clock::now()});
    if (!std::exchange(sweeping, true)) sweeper.start(executor, "HTTP client", sweep(weak_from_this()));
  }

  // Returns whether any are left.
  bool close_old() {
    Lock lock(mutex);
    auto oldest = Clock::now() - options.idle_time;
    for (auto& [address, unused] : idle) {
      std::erase_if(unused, [&](const Idle& each) { return each.since < oldest; });
    }
    std::erase_if(idle, [](const auto& entry) { return entry.second.empty(); });
    return sweeping = !idle.empty();
  }

  static Task<> sweep(std::weak_ptr<State> client) {
    do {
      co_await sleep_for(std::chrono::seconds(5));
    } while (client.lock() && client.lock()->close_old());
  }

  const ClientOptions options;
  Mutex mutex;
  std::map<std::string, std::vector<Idle>> idle GUARDED_BY(mutex);
  bool sweeping GUARDED_BY(mutex) = false;
  Tasks sweeper;

  class Exchange;
  class Download;

  // Sends the request, on an unused connection if there is one, and waits for the head of the response.
  static Task<std::shared_ptr<Exchange>> begin(std::shared_ptr<State> client, Address to, Request request,
                                               bool upgrade);
};

// One request and its response on one connection.
class Client::State::Exchange : public std::enable_shared_from_this<Exchange> {
 public:
  Exchange(std::shared_ptr<State> client, Address to, const Executor& thread, bool upgrade)
      : client_(std::move(client)), to_(std::move(to)), socket_(thread), upgrade_(upgrade) {}

  Task<> connect() {
    using Any = asio::generic::stream_protocol;
    auto attempt = [](Any::socket& socket, Any::endpoint endpoint) -> Task<> {
      co_await socket.async_connect(endpoint, asio::use_awaitable);
    };
    try {
      Any::socket socket(socket_.get_executor());
      co_await at_most(client_->options.connect_time, attempt(socket, to_any_endpoint(to_)));
      if (!to_.is_unix()) socket.set_option(tcp::no_delay(true));
      reuse(Fd(socket.release()));
    } catch (const std::exception&) {
      throw Error::because("Cannot connect to " + to_.text(), "unreachable");
    }
  }

  // Of whatever kind: nothing but bytes passes here.
  void reuse(Fd socket) { socket_.assign(tcp::v4(), socket.release()); }

  // Returns with the head of the response. False when the server closed the connection without a word.
  Task<bool> run(const Request& request) {
    is_head_ = request.method == "HEAD";
    giving_up_ = request.gone.on_raise([self = weak_from_this()] {
      if (auto exchange = self.lock()) exchange->close();
    });
    std::string head = request_head(request);
    be_patient();
    if (const std::string* content = request.body.content(); content && content->size() <= sent_at_once) {
      // A server that refuses early may not take all of it, but has answered.
      head += *content;
      co_await asio::async_write(socket_, asio::buffer(head), result);
      sent_ = true;
    } else {
      asio::co_spawn(socket_.get_executor(), upload(shared_from_this(), std::move(head), request.body),
                     asio::bind_cancellation_slot(stop_upload_.slot(),
                                                  [self = shared_from_this()](const std::exception_ptr&) {}));
    }
    const bool answered = co_await read_head();
    patience_.reset();
    co_return answered;
  }

  Response response();
  Stream stream() {
    return Stream(std::make_shared<Stream::Connection>(std::move(socket_), std::move(input_)));
  }

  Task<std::string_view> read_body() {
    if (!early_.empty()) {
      piece_ = std::exchange(early_, {});
      co_return piece_;
    }
    while (!parser_->is_done()) {
      if (std::string_view received = input_.content(); !received.empty()) {
        beast::error_code error;
        input_.consume(parser_->read(received, error));
        if (parser_->is_done()) finish();
        if (!parser_->piece().empty()) co_return parser_->piece();
        if (!error) continue;
        if (error != beast::http::error::need_more || received.size() == body_buffer) {
          throw Error("Malformed response from " + to_.text(), "bad_response");
        }
      }
      if (co_await receive(body_buffer)) continue;
      beast::error_code error;
      if (parser_->need_eof()) parser_->put_eof(error);
      if (!parser_->is_done()) throw Error(to_.text() + " closed the connection", "closed");
    }
    co_return "";
  }

  // From any thread: nobody wants the rest.
  void close() {
    asio::dispatch(socket_.get_executor(), [self = shared_from_this()] {
      boost::system::error_code ignored;
      self->socket_.close(ignored);
      self->stop_upload_.emit(asio::cancellation_type::terminal);
    });
  }

 private:
  std::string request_head(const Request& request) const;
  static Task<> upload(std::shared_ptr<Exchange> self, std::string head, Body body);

  // Gives the server time for the head of its response, from now on.
  void be_patient() {
    if (!patience_) patience_.emplace(socket_.get_executor());
    patience_->expires_after(client_->options.head_time);
    patience_->async_wait([self = weak_from_this()](boost::system::error_code aborted) {
      auto exchange = self.lock();
      if (aborted || !exchange || !exchange->patience_) return;
      exchange->timed_out_ = true;
      boost::system::error_code ignored;
      exchange->socket_.close(ignored);
    });
  }

  // False at the end of the connection.
  Task<bool> receive(std::size_t most) {
    auto [error, count] = co_await socket_.async_read_some(input_.space(1, most), result);
    if (upload_error_) std::rethrow_exception(upload_error_);
    if (timed_out_) throw Error("Timed out after " + time_span(client_->options.head_time), "timed_out");
    if (error == asio::error::operation_aborted) throw boost::system::system_error(error);
    input_.received(count);
    co_return !error;
  }

  Task<bool> read_head() {
    bool silent = true;
    while (true) {
      response_ = {};
      parser_.emplace(response_);
      parser_->skip(is_head_);
      while (!parser_->is_header_done()) {
        beast::error_code error = beast::http::error::need_more;
        if (!input_.content().empty()) input_.consume(parser_->read(input_.content(), error));
        if (!error) continue;
        if (error != beast::http::error::need_more || input_.content().size() >= largest_head) {
          throw Error("Malformed response from " + to_.text(), "bad_response");
        }
        if (!co_await receive(largest_head)) {
          if (silent) co_return false;
          throw Error(to_.text() + " closed the connection", "closed");
        }
        silent = false;
      }
      bool interim = response_.status / 100 == 1 && response_.status != 101;  // "100 Continue" and the like
      if (!interim) break;
    }
    if (!parser_->clearly_framed()) throw Error("Ambiguous response from " + to_.text(), "bad_response");
    co_return true;
  }

  // After the whole response: lets the next request have the connection.
  void finish() {
    if (!sent_) return close();
    if (upgrade_ || !parser_->keep_alive() || !input_.content().empty() || !socket_.is_open()) return;
    boost::system::error_code error;
    Fd socket(socket_.release(error));
    if (!error) client_->keep(to_, std::move(socket), socket_.get_executor());
  }

  std::shared_ptr<State> client_;
  Address to_;
  Socket socket_;
  InputBuffer input_{32 * 1024};  // most responses come in one piece, and go on as such
  Response response_;
  std::optional<Parser<false>> parser_;
  std::optional<asio::steady_timer> patience_;  // until the head is there
  bool timed_out_ = false;
  std::shared_ptr<void> giving_up_;
  std::string early_, piece_;  // of the body: what came with the head
  const bool upgrade_;
  bool is_head_ = false;
  bool sent_ = false;
  std::exception_ptr upload_error_;  // of the request's own body
  asio::cancellation_signal stop_upload_;
};

class Client::State::Download : public Body::Source {
 public:
  Download(std::shared_ptr<Exchange> exchange, boost::optional<std::uint64_t> size)
      : exchange_(std::move(exchange)), size_(size ? std::optional(*size) : std::nullopt) {}
  ~Download() override { exchange_->close(); }
  Task<std::string_view> read() override { return exchange_->read_body(); }
  std::optional<std::uint64_t> size() const override { return size_; }

 private:
  std::shared_ptr<Exchange> exchange_;
  std::optional<std::uint64_t> size_;
};

std::string Client::State::Exchange::request_head(const Request& request) const {
  bool clean = std::all_of(request.target.begin(), request.target.end(),
                           [](unsigned char c) { return c > ' ' && c != 127; });
  if (!valid_name(request.method) || request.target.empty() || !clean) {
    throw Error("The request line can't be sent", "invalid_request");
  }
  std::string head = request.method + " " + request.target + " HTTP/1.1\r\n";
  auto line = [&](std::string_view name, std::string_view value) {
    head.append(name).append(": ").append(value).append("\r\n");
  };
  for (auto [name, value] : request.headers) {
    bool framing = same_name(name, "content-length") || same_name(name, "transfer-encoding") ||
                   same_name(name, "expect") || (!upgrade_ && same_name(name, "connection"));
    if (!framing) line(name, value);
  }
  if (!request.headers.find("host")) line("Host", to_.is_unix() ? "localhost" : to_.text());
  auto size = request.body.size();
  if (!size) {
    line("Transfer-Encoding", "chunked");
  } else if (*size > 0 || request.method == "POST" || request.method == "PUT" || request.method == "PATCH") {
    line("Content-Length", std::to_string(*size));
  }
  return head += "\r\n";
}

// Sends a long body while the response may already be coming.
Task<> Client::State::Exchange::upload(std::shared_ptr<Exchange> self, std::string head, Body body) {
  const bool chunked = !body.size();
  for (bool end = false; !end;) {
    std::string_view piece, tail;
    try {
      piece = co_await body.read();
    } catch (...) {
      self->upload_error_ = std::current_exception();
      boost::system::error_code ignored;
      self->socket_.close(ignored);
      co_return;
    }
    end = piece.empty();
    if (chunked) {
      char size[20];
      head.append(size, std::snprintf(size, sizeof size, "%zx\r\n", piece.size()));
      tail = "\r\n";
    }
    Buffers parts = {asio::buffer(head), asio::buffer(piece), asio::buffer(tail)};
    auto [error, count] = co_await asio::async_write(self->socket_, parts, result);
    if (error) co_return;  // the response may say why
    if (self->patience_) self->be_patient();
    head.clear();
  }
  self->sent_ = true;
}

Response Client::State::Exchange::response() {
  Response response = std::move(response_);
  beast::error_code error;
  while (!parser_->is_done() && !error && !input_.content().empty()) {
    input_.consume(parser_->read(input_.content(), error));
    early_ += parser_->piece();
  }
  if (parser_->is_done()) {
    response.body = std::move(early_);
    finish();
  } else {
    response.body = Body(std::make_shared<Download>(shared_from_this(), parser_->content_length()));
  }
  return response;
}

Task<std::shared_ptr<Client::State::Exchange>> Client::State::begin(std::shared_ptr<State> client, Address to,
                                                                    Request request, bool upgrade) {
  struct CloseUnlessKept {
    std::shared_ptr<Exchange> exchange;
    ~CloseUnlessKept() {
      if (exchange) exchange->close();
    }
    std::shared_ptr<Exchange> keep() { return std::exchange(exchange, nullptr); }
  };
  Executor thread = co_await asio::this_coro::executor;
  if (Fd unused = upgrade ? Fd() : client->take(to)) {
    const auto sent = Clock::now();
    CloseUnlessKept attempt{std::make_shared<Exchange>(client, to, thread, upgrade)};
    attempt.exchange->reuse(std::move(unused));
    if (co_await attempt.exchange->run(request)) co_return attempt.keep();
    // The server closed it at the same moment. What may have been done is not sent twice.
    bool repeatable = request.body.content() && request.method != "POST" && request.method != "PATCH" &&
                      Clock::now() - sent < std::chrono::seconds(1);
    if (!repeatable) throw Error(to.text() + " closed the connection", "closed");
  }
  CloseUnlessKept attempt{std::make_shared<Exchange>(client, to, thread, upgrade)};
  co_await attempt.exchange->connect();
  if (!co_await attempt.exchange->run(request)) throw Error(to.text() + " closed the connection", "closed");
  co_return attempt.keep();
}

Client::Client(ClientOptions options) : state_(std::make_shared<State>(options)) {}

Task<Response> Client::send(Address to, Request request) const {
  auto state = state_;
  auto exchange = co_await State::begin(state, std::move(to), std::move(request), false);
  co_return exchange->response();
}

Task<Client::Upgrade> Client::upgrade(Address to, Request request) const {
  auto state = state_;
  auto exchange = co_await State::begin(state, std::move(to), std::move(request), true);
  Upgrade upgrade{exchange->response(), {}};
  if (upgrade.response.status == 101) upgrade.stream = exchange->stream();
  co_return upgrade;
}

}  // namespace kivo::http
