#include "common/http/connection.h"

#include <poll.h>

#include <algorithm>
#include <array>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <cstdio>

#include "common/clock.h"
#include "common/error.h"
#include "common/http/http2.h"
#include "common/print.h"

namespace kivo::http {

using namespace std::chrono_literals;

namespace {

constexpr auto never = Shard::Clock::time_point::max();
constexpr auto result = asio::as_tuple(asio::use_awaitable);
constexpr std::size_t small_body = 4096;  // cheaper to copy than to send apart

// Whether a line continues the one before, which parsers have understood in different ways.
bool has_folded_line(std::string_view head) {
  return head.find("\n ") != head.npos || head.find("\n\t") != head.npos;
}

// The refusal of a request whose own body was the fault, else 0.
int status_of_fault(const std::exception& error) {
  constexpr std::pair<std::string_view, int> faults[] = {
      {"body_too_large", 413}, {"bad_body", 400}, {"body_ended", 400}};
  auto known = dynamic_cast<const Error*>(&error);
  for (auto [code, status] : faults) {
    if (known && known->code() == code) return status;
  }
  return 0;
}

void print_failure(const Request& request, std::string_view when, const std::exception& error) {
  const std::string what = request.method + " " + std::string(request.path());  // the query may hold a key
  print_line(what + ": " + std::string(when) + error.what());
}

std::string date_line(std::time_t time) {
  constexpr const char* days[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
  constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                    "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  std::tm utc;
  gmtime_r(&time, &utc);
  std::array<char, 64> line;
  int size = std::snprintf(line.data(), line.size(), "Date: %s, %02d %s %d %02d:%02d:%02d GMT\r\n",
                           days[utc.tm_wday], utc.tm_mday, months[utc.tm_mon], utc.tm_year + 1900,
                           utc.tm_hour, utc.tm_min, utc.tm_sec);
  return {line.data(), static_cast<std::size_t>(size)};
}

}  // namespace

Response answer_to(const std::exception& error, const Request& request, bool gone) {
  if (int status = status_of_fault(error)) return reply(status, static_cast<const Error&>(error).message());
  if (!gone) print_failure(request, "", error);
  return reply(500, std::string(reason(500)));
}

void print_cut_off(const std::exception& error, const Request& request, bool gone) {
  if (!gone && status_of_fault(error) == 0) print_failure(request, "response cut off: ", error);
}

Shard::Shard(const Executor& thread, Handler handler, const ServerOptions& options,
             std::shared_ptr<Holders> holders)
    : thread(thread),
      handler(std::move(handler)),
      options(options),
      holders(std::move(holders)),
      timer_(thread) {}

void Shard::serve(Socket socket, Address peer, std::shared_ptr<void> place, std::string refusal) {
  if (stopping) return;
  if (connections_.empty()) {
    now = Clock::now();
    tick();
  }
  auto connection = std::make_shared<Connection>(shared_from_this(), std::move(socket), std::move(peer),
                                                 std::move(refusal));
  connections_.push_back(*connection);
  auto ended = [connection, place = std::move(place)](const std::exception_ptr&) { connection->end(); };
  asio::co_spawn(thread, connection->serve(),
                 asio::bind_cancellation_slot(connection->slot(), std::move(ended)));
}

// A connection may end while `action` has it.
template <class Action>
void Shard::each(Action action) {
  for (auto next = connections_.begin(); next != connections_.end();) {
    auto connection = (next++)->shared_from_this();
    action(*connection);
  }
}

void Shard::rest(Connection& connection) {
  connection.unlink();
  connections_.push_back(connection);
}

bool Shard::end_one(const std::optional<Holder>& holder) {
  const auto find = [&](bool idle) {
    return std::ranges::find_if(connections_, [&](const Connection& connection) {
      return (!holder || connection.holder() == holder) && (!idle || connection.idle());
    });
  };
  auto found = find(true);
  if (found == connections_.end() && holder) found = find(false);
  if (found == connections_.end()) return false;
  found->shared_from_this()->give_way();
  return true;
}

void Shard::tick() {
  now = Clock::now();
  each([](Connection& connection) { connection.check(); });
  timer_.expires_after(std::clamp<Duration>(std::min(options.head_time, options.idle_time) / 4, 10ms, 100ms));
  timer_.async_wait([self = weak_from_this()](boost::system::error_code error) {
    auto shard = self.lock();
    if (!error && shard && !shard->connections_.empty()) shard->tick();
  });
}

void Shard::stop() {
  stopping = true;
  each([](Connection& connection) { connection.stop(); });
}

void Shard::abort() {
  stopping = true;
  each([](Connection& connection) { connection.abort(); });
}

const std::string& Shard::date() {
  std::time_t time = std::time(nullptr);
  if (time != date_time_) {
    date_time_ = time;
    date_ = date_line(time);
  }
  return date_;
}

// The body of the request being answered. Whoever keeps it longer finds it closed.
class Connection::Upload : public Body::Source {
 public:
  explicit Upload(Connection& connection) : connection_(&connection) { connection.upload_ = this; }
  ~Upload() override { close(); }

  void close() {
    if (connection_) connection_->upload_ = nullptr;
    connection_ = nullptr;
  }

  Task<std::string_view> read() override {
    if (!connection_) throw Error("The request is over", "body_ended");
    auto connection = connection_->shared_from_this();
    co_return co_await connection->read_body();
  }

  std::optional<std::uint64_t> size() const override {
    auto length = connection_ ? connection_->parser_->content_length() : boost::none;
    return length ? std::optional<std::uint64_t>(*length) : std::nullopt;
  }

 private:
  Connection* connection_;
};

Connection::Connection(std::shared_ptr<Shard> shard, Socket socket, Address peer, std::string refusal)
    : shard_(std::move(shard)), socket_(std::move(socket)), refusal_(std::move(refusal)) {
  request_.peer = std::move(peer);
  if (shard_->options.holder) shard_->holders->add(holder_.emplace());
}

// The body may be in other hands, which must not hold the connection open.
void Connection::end() {
  unlink();
  if (holder_) shard_->holders->remove(*std::exchange(holder_, std::nullopt));
  if (upload_) upload_->close();
  boost::system::error_code ignored;
  socket_.close(ignored);
}

void Connection::give_way() {
  request_.gone.raise();
  if (const auto stream = taken_over_.lock()) Stream(stream).close();
  end();
}

void Connection::note_holder() {
  if (!shard_->options.holder) return;
  Holder holder = shard_->options.holder(request_);
  if (holder == holder_) return;
  shard_->holders->remove(*holder_);
  shard_->holders->add(holder);
  holder_ = std::move(holder);
}

bool Connection::idle() const {
  return http2_ ? http2_->idle() : state_ == State::idle || shard_->now > stalled_at_;
}

void Connection::check() {
  if (shard_->now > deadline_) {
    expired_ = true;
    deadline_ = never;
    boost::system::error_code ignored;
    socket_.cancel(ignored);
  }
  if (http2_) return http2_->check();
  if (state_ != State::busy) return;
  if (!body_read_ && waiting_since_ == never) return;  // whoever reads it will notice
  if (!request_.gone.raised()) {
    pollfd client = {socket_.native_handle(), POLLRDHUP, 0};
    if (::poll(&client, 1, 0) > 0) request_.gone.raise();
  } else if (shard_->now - waiting_since_ > 1s) {
    abort();  // nothing comes whose sending could show whether the client still listens
  }
}

void Connection::stop() {
  if (http2_) return http2_->stop();
  keep_alive_ = false;
  if (state_ == State::idle) {
    boost::system::error_code ignored;
    socket_.close(ignored);
  } else if (state_ == State::taken_over) {
    abort();
  }
}

void Connection::abort() {
  aborted_ = true;
  if (http2_) return http2_->abort();
  abort_.emit(asio::cancellation_type::terminal);
}

Task<> Connection::serve() {
  auto self = shared_from_this();
  if (shard_->options.http2 && co_await speaks_http2()) {
    http2_ = std::make_shared<Http2>(shard_, socket_, input_, request_.peer, refusal_);
    co_return co_await http2_->serve();
  }
  while (co_await read_head()) {
    {
      Response response = co_await answer();
      if (!co_await send(response)) co_return;
      if (response.take_over) co_return co_await take_over(response);
    }
    if (upload_) upload_->close();
    request_.body = {};
    if (!parser_->is_done()) co_return co_await linger();
    if (!keep_alive_) co_return;
    served_ = true;
    state_ = State::idle;
    shard_->rest(*this);
  }
}

// What was received so far decides, or stays for read_head().
Task<bool> Connection::speaks_http2() {
  deadline_ = shard_->now + shard_->options.head_time;
  while (http2_preface.starts_with(input_.content().substr(0, http2_preface.size()))) {
    if (input_.content().size() >= http2_preface.size()) {
      deadline_ = never;
      co_return true;
    }
    if (!co_await receive(shard_->options.head_size)) break;
  }
  co_return false;
}

// Returns whether there is a request to answer.
Task<bool> Connection::read_head() {
  const ServerOptions& options = shard_->options;
  request_.method.clear();
  request_.parameters.clear();
  parser_.emplace(request_);
  deadline_ = shard_->now + (served_ ? options.idle_time : options.head_time);
  std::size_t used = 0;
  for (bool begun = false;;) {
    // Some clients end a body with an empty line.
    while (used == 0 && input_.content().starts_with("\r\n")) input_.consume(2);
    if (std::string_view received = input_.content(); !received.empty() && (used > 0 || received != "\r")) {
      if (!begun && served_) deadline_ = shard_->now + options.head_time;
      begun = true;
      beast::error_code error;
      std::size_t count = parser_->read(received, error);
      input_.consume(count);
      used += count;
      if (has_folded_line(received.substr(0, count))) co_return co_await refuse(400);
      if (error && error != beast::http::error::need_more) co_return co_await refuse(400);
      if (parser_->is_header_done()) break;
    }
    if (used + input_.content().size() >= options.head_size) co_return co_await refuse(431);
    if (!begun) input_.shrink();
    if (!co_await receive(options.head_size - used)) {
      if (begun && expired_) co_await refuse(408);
      co_return false;
    }
  }
  deadline_ = never;
  if (!parser_->clearly_framed()) co_return co_await refuse(400);
  // After the switch the connection is another's, while the body's reader still waits for it.
  if (!parser_->is_done() && is_websocket_upgrade(request_.headers)) co_return co_await refuse(400);
  if (!refusal_.empty()) co_return co_await refuse(403, refusal_);
  if (!socket_.is_open()) co_return false;  // it had to give way, with this request already there
  note_holder();
  state_ = State::busy;
  keep_alive_ = parser_->keep_alive() && !shard_->stopping;
  expects_continue_ = bad_body_ = false;
  body_read_ = parser_->is_done();
  if (!body_read_) {
    expects_continue_ = same_name(request_.headers.get("expect"), "100-continue");
    request_.body = Body(std::make_shared<Upload>(*this));
  }
  co_return true;
}

// False when the client has ended, or its time.
Task<bool> Connection::receive(std::size_t most) {
  auto space = input_.space(1, most);
  if (space.size() == 0) co_return false;
  auto [error, count] = co_await socket_.async_read_some(space, result);
  input_.received(count);
  co_return !error;
}

Task<std::string_view> Connection::read_body() {
  if (std::exchange(expects_continue_, false)) co_await write("HTTP/1.1 100 Continue\r\n\r\n");
  while (!parser_->is_done()) {
    if (std::string_view received = input_.content(); !received.empty()) {
      beast::error_code error;
      input_.consume(parser_->read(received, error));
      if (!parser_->piece().empty()) co_return parser_->piece();
      if (!error) continue;
      bad_body_ = error != beast::http::error::need_more || received.size() == body_buffer;
      if (bad_body_) throw Error("The request's body is malformed", "bad_body");
    }
    deadline_ = shard_->now + shard_->options.idle_time;
    stalled_at_ = shard_->now + shard_->options.idle_time / 20;
    bool more = co_await receive(body_buffer);
    stalled_at_ = never;
    if (state_ == State::ending) throw Error("The request is over", "body_ended");
    deadline_ = never;
    if (!more) throw Error("The request's body ended early", "body_ended");
  }
  body_read_ = true;
  co_return "";
}

// So that a connection serves on when a short body was of no interest.
void Connection::skip_received_body() {
  beast::error_code error;
  while (!bad_body_ && !parser_->is_done() && !error && !input_.content().empty()) {
    input_.consume(parser_->read(input_.content(), error));
  }
}

Task<Response> Connection::answer() {
  try {
    co_return co_await shard_->handler(request_);
  } catch (const std::exception& error) {
    co_return refusal(error);
  }
}

Response Connection::refusal(const std::exception& error) {
  if (expired_) return reply(408, "Nothing of the request came for " + time_span(shard_->options.idle_time));
  return answer_to(error, request_, aborted_ || request_.gone.raised());
}

// Answers what never becomes a request.
Task<bool> Connection::refuse(int status, std::string why) {
  deadline_ = never;
  keep_alive_ = false;
  Response response = reply(status, why.empty() ? std::string(reason(status)) : std::move(why));
  if (co_await send(response)) co_await linger();
  co_return false;
}

Connection::Framing Connection::write_head(std::string& out, const Response& response) {
  auto line = [&](std::string_view name, std::string_view value) {
    out.append(name).append(": ").append(value).append("\r\n");
  };
  bool upgrade = response.status == 101;
  out.append("HTTP/1.1 ").append(std::to_string(response.status)).append(" ");
  out.append(reason(response.status)).append("\r\n");
  for (auto [name, value] : response.headers) {
    bool framing = same_name(name, "content-length") || same_name(name, "transfer-encoding") ||
                   (!upgrade && same_name(name, "connection"));
    if (!framing) line(name, value);
  }
  if (!response.headers.find("date")) out += shard_->date();
  if (upgrade) {
    keep_alive_ = false;
    out += "\r\n";
    return Framing::none;
  }

  Framing framing = Framing::sized;
  std::optional<std::uint64_t> size = response.body.size();
  if (response.status == 204 || response.status == 304 || request_.method == "HEAD") {
    // The length of what another request would get, where that is known.
    framing = Framing::none;
    auto given = response.headers.find("content-length");
    if (size.value_or(0) > 0) {
      line("Content-Length", std::to_string(*size));
    } else if (given) {
      line("Content-Length", *given);
    }
  } else if (size) {
    line("Content-Length", std::to_string(*size));
  } else if (parser_->version() == 11) {
    framing = Framing::chunked;
    line("Transfer-Encoding", "chunked");
  } else {
    framing = Framing::until_close;
    keep_alive_ = false;
  }
  if (!parser_->is_done()) keep_alive_ = false;
  if (!keep_alive_) {
    line("Connection", "close");
  } else if (parser_->version() == 10) {
    line("Connection", "keep-alive");
  }
  out += "\r\n";
  return framing;
}

// False when the connection is broken.
Task<bool> Connection::send(Response& response) {
  const std::string* content = response.body.content();
  if (content) skip_received_body();
  std::string& head = shard_->scratch;
  head.clear();
  Framing framing = write_head(head, response);
  if (!content && framing != Framing::none) co_return co_await stream(response.body, framing, head);

  std::string_view body = framing == Framing::none ? "" : std::string_view(*content);
  if (body.size() <= small_body) head += std::exchange(body, "");
  Buffers buffers = {asio::buffer(head), asio::buffer(body)};
  if (!write_now(socket_, buffers)) co_return false;
  if (all_written(buffers)) co_return true;
  auto rest = [&](int part) {
    return std::string_view(static_cast<const char*>(buffers[part].data()), buffers[part].size());
  };
  co_return co_await write(std::string(rest(0)), rest(1));
}

// Where the size is known the head travels with the first piece; else the client may wait for the head alone.
Task<bool> Connection::stream(Body body, Framing framing, std::string head) {
  if (framing != Framing::sized && !co_await write(std::exchange(head, {}))) co_return false;
  std::uint64_t left = framing == Framing::sized ? *body.size() : UINT64_MAX;
  while (true) {
    waiting_since_ = shard_->now;
    std::string_view piece;
    try {
      piece = co_await body.read();
    } catch (const std::exception& error) {
      print_cut_off(error, request_, aborted_ || request_.gone.raised());
      co_return false;
    }
    waiting_since_ = never;
    if (piece.size() > left) co_return false;
    left -= piece.size();
    std::string_view tail;
    if (framing == Framing::chunked) {
      std::array<char, 20> size;
      head.assign(size.data(), std::snprintf(size.data(), size.size(), "%zx\r\n", piece.size()));
      tail = "\r\n";
    }
    if (!co_await write(std::exchange(head, {}), piece, tail)) co_return false;
    if (piece.empty()) co_return framing != Framing::sized || left == 0;
  }
}

Task<bool> Connection::write(std::string head, std::string_view body, std::string_view tail) {
  Buffers buffers = {asio::buffer(head), asio::buffer(body), asio::buffer(tail)};
  while (true) {
    if (!write_now(socket_, buffers)) co_return false;
    if (all_written(buffers)) co_return true;
    deadline_ = shard_->now + shard_->options.idle_time;
    stalled_at_ = shard_->now + shard_->options.idle_time / 20;
    auto [error] = co_await socket_.async_wait(Socket::wait_write, result);
    deadline_ = stalled_at_ = never;
    if (error) co_return false;
  }
}

Task<> Connection::take_over(Response& response) {
  state_ = State::taken_over;
  if (shard_->stopping) co_return;
  const auto connection = std::make_shared<Stream::Connection>(std::move(socket_), std::move(input_));
  taken_over_ = connection;
  Stream stream(connection);
  try {
    co_await response.take_over(stream);
  } catch (const boost::system::system_error&) {  // the connection has ended
  } catch (const std::exception& error) {
    if (!aborted_ && !request_.gone.raised()) print_failure(request_, "after the upgrade: ", error);
  }
}

// Closes after a response that came before the end of the request: closing at once would reset the
// connection, and a client that is still sending might never see the response.
Task<> Connection::linger() {
  state_ = State::ending;
  boost::system::error_code ignored;
  socket_.cancel(ignored);  // somebody may still be reading the body
  socket_.shutdown(Socket::shutdown_send, ignored);
  deadline_ = shard_->now + 2s;           // which ends a wait, and the loop where nobody ever waits
  std::string unwanted(16 * 1024, '\0');  // that reader may have the usual buffer
  for (const auto end = deadline_; shard_->now < end;) {
    auto [error, count] = co_await socket_.async_read_some(asio::buffer(unwanted), result);
    if (error) co_return;
  }
}

}  // namespace kivo::http
