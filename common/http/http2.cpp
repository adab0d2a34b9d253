#include "common/http/http2.h"

#include <nghttp2/nghttp2.h>

#include <algorithm>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <cstring>

#include "common/clock.h"
#include "common/error.h"
#include "common/numbers.h"

namespace kivo::http {

using namespace std::chrono_literals;

namespace {

constexpr auto result = asio::as_tuple(asio::use_awaitable);
constexpr std::size_t most_requests = 100;    // at a time
constexpr std::size_t most_refused = 1000;    // beyond them, before the connection ends
constexpr std::size_t most_waiting = 1000;    // frames to be sent, before no more are read
constexpr std::uint32_t window = 256 * 1024;  // of a body, received before it's read
constexpr auto time_to_stop = 2s;             // for who still sends what nobody will read

std::string_view text(const std::uint8_t* bytes, std::size_t size) {
  return {reinterpret_cast<const char*>(bytes), size};
}

nghttp2_nv field(std::string_view name, std::string_view value) {
  const auto bytes = [](std::string_view text) {
    return const_cast<std::uint8_t*>(reinterpret_cast<const std::uint8_t*>(text.data()));
  };
  return {bytes(name), bytes(value), name.size(), value.size(), NGHTTP2_NV_FLAG_NONE};
}

}  // namespace

// Tasks of one thread wait for each other's changes.
struct Http2::Wake {
  asio::steady_timer timer;
  explicit Wake(const Executor& thread) : timer(thread, Clock::time_point::max()) {}
  Task<> wait() { co_await timer.async_wait(result); }
  void all() { timer.cancel(); }
};

struct Http2::Exchange {
  int stream;
  Request request;
  std::size_t head_size = 0;
  std::string cookies;
  std::optional<std::string> host;  // a field beside :authority
  bool started = false, closed = false, malformed = false;
  Clock::time_point since;  // when the client's or our side last did something

  // The body of the request.
  std::string received, piece;
  std::optional<std::uint64_t> length;
  bool complete = false, awaited = false, expired = false, expects_continue = false;
  bool unwanted = false;  // there is a response already

  // That of the response.
  std::string_view sending;
  bool last = false, body_awaited = false;
  asio::cancellation_signal abort;
};

// Whoever keeps the body longer than its request finds it closed.
class Http2::Upload : public Body::Source {
 public:
  Upload(std::weak_ptr<Http2> connection, std::shared_ptr<Exchange> exchange)
      : connection_(std::move(connection)), exchange_(std::move(exchange)) {}

  Task<std::string_view> read() override {
    const auto connection = connection_.lock();
    const auto exchange = exchange_;
    const auto over = [&] { return exchange->closed || exchange->expired || exchange->unwanted; };
    while (connection && !over() && exchange->received.empty()) {
      if (exchange->complete) co_return "";
      if (std::exchange(exchange->expects_continue, false)) {
        const nghttp2_nv status = field(":status", "100");
        nghttp2_submit_headers(connection->session_, NGHTTP2_FLAG_NONE, exchange->stream, nullptr, &status, 1,
                               nullptr);
        connection->wake_->all();
      }
      if (!std::exchange(exchange->awaited, true)) exchange->since = connection->shard_->now;
      co_await connection->wake_->wait();
    }
    exchange->awaited = false;
    if (!connection || over()) throw Error("The request's body ended early", "body_ended");
    exchange->piece = std::exchange(exchange->received, {});
    nghttp2_session_consume(connection->session_, exchange->stream, exchange->piece.size());
    connection->wake_->all();
    co_return exchange->piece;
  }

  std::optional<std::uint64_t> size() const override { return exchange_->length; }

 private:
  std::weak_ptr<Http2> connection_;
  std::shared_ptr<Exchange> exchange_;
};

// What the library tells. No exception may pass through it.
struct Http2::Callbacks {
  static Http2& connection(void* user) { return *static_cast<Http2*>(user); }

  static std::shared_ptr<Exchange> find(void* user, int stream) {
    const auto found = connection(user).requests_.find(stream);
    return found == connection(user).requests_.end() ? nullptr : found->second;
  }

  static int begin_headers(nghttp2_session*, const nghttp2_frame* frame, void* user) {
    if (frame->headers.cat == NGHTTP2_HCAT_REQUEST) connection(user).begin(frame->hd.stream_id);
    return 0;
  }

  static int header(nghttp2_session*, const nghttp2_frame* frame, const std::uint8_t* name_bytes,
                    std::size_t name_size, const std::uint8_t* value_bytes, std::size_t value_size,
                    std::uint8_t, void* user) {
    const auto exchange = find(user, frame->hd.stream_id);
    if (!exchange || exchange->started) return 0;  // trailers, which nobody needs
    const std::string_view name = text(name_bytes, name_size), value = text(value_bytes, value_size);
    exchange->head_size += name.size() + value.size() + 32;
    if (exchange->head_size > connection(user).shard_->options.head_size) return 0;
    Request& request = exchange->request;
    if (name == ":method")
      request.method = value;
    else if (name == ":path")
      request.target = value;
    else if (name == ":authority")
      request.headers.set("host", valid_value(value) ? value : "");
    else if (name.starts_with(':'))
      return 0;
    else if (name == "host")
      exchange->malformed |= std::exchange(exchange->host, value).has_value();
    else if (name == "cookie")  // may come in several fields
      exchange->cookies.append(exchange->cookies.empty() ? "" : "; ").append(value);
    else if (valid_name(name) && valid_value(value))
      request.headers.add(name, value);
    else
      exchange->malformed = true;
    return 0;
  }

  static int frame(nghttp2_session*, const nghttp2_frame* frame, void* user) {
    const auto exchange = find(user, frame->hd.stream_id);
    if (!exchange) return 0;
    if (frame->hd.type != NGHTTP2_HEADERS && frame->hd.type != NGHTTP2_DATA) return 0;
    if (frame->hd.flags & NGHTTP2_FLAG_END_STREAM) exchange->complete = true;
    if (!exchange->started) connection(user).start(exchange);
    return 0;
  }

  static int data(nghttp2_session* session, std::uint8_t, int stream, const std::uint8_t* bytes,
                  std::size_t size, void* user) {
    const auto exchange = find(user, stream);
    if (!exchange || exchange->unwanted) {
      exchange ? nghttp2_session_consume(session, stream, size)
               : nghttp2_session_consume_connection(session, size);
      return 0;
    }
    exchange->received.append(text(bytes, size));
    exchange->since = connection(user).shard_->now;
    return 0;
  }

  static int close(nghttp2_session*, int stream, std::uint32_t, void* user) {
    connection(user).closed(stream);
    return 0;
  }

  static ssize_t read(nghttp2_session*, int, std::uint8_t* buffer, std::size_t size, std::uint32_t* flags,
                      nghttp2_data_source* source, void* user) {
    auto& exchange = *static_cast<Exchange*>(source->ptr);
    if (exchange.sending.empty() && !exchange.last) return NGHTTP2_ERR_DEFERRED;
    const std::size_t count = std::min(size, exchange.sending.size());
    std::memcpy(buffer, exchange.sending.data(), count);
    exchange.sending.remove_prefix(count);
    exchange.since = connection(user).shard_->now;
    if (exchange.sending.empty() && exchange.last) *flags |= NGHTTP2_DATA_FLAG_EOF;
    return static_cast<ssize_t>(count);
  }
};

Http2::Http2(std::shared_ptr<Shard> shard, Socket& socket, InputBuffer& input, Address peer,
             std::string refusal)
    : shard_(std::move(shard)),
      socket_(socket),
      input_(input),
      peer_(std::move(peer)),
      refusal_(std::move(refusal)),
      idle_since_(shard_->now),
      wake_(std::make_unique<Wake>(shard_->thread)) {
  nghttp2_session_callbacks* callbacks = nullptr;
  nghttp2_option* options = nullptr;
  if (nghttp2_session_callbacks_new(&callbacks) || nghttp2_option_new(&options)) throw std::bad_alloc();
  nghttp2_session_callbacks_set_on_begin_headers_callback(callbacks, Callbacks::begin_headers);
  nghttp2_session_callbacks_set_on_header_callback(callbacks, Callbacks::header);
  nghttp2_session_callbacks_set_on_frame_recv_callback(callbacks, Callbacks::frame);
  nghttp2_session_callbacks_set_on_data_chunk_recv_callback(callbacks, Callbacks::data);
  nghttp2_session_callbacks_set_on_stream_close_callback(callbacks, Callbacks::close);
  nghttp2_option_set_no_auto_window_update(options, 1);
  const int error = nghttp2_session_server_new2(&session_, callbacks, this, options);
  nghttp2_session_callbacks_del(callbacks);
  nghttp2_option_del(options);
  if (error) throw std::bad_alloc();
  const nghttp2_settings_entry settings[] = {
      {NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS, most_requests},
      {NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE, window},
      {NGHTTP2_SETTINGS_MAX_HEADER_LIST_SIZE, std::uint32_t(shard_->options.head_size)}};
  nghttp2_submit_settings(session_, NGHTTP2_FLAG_NONE, settings, std::size(settings));
  nghttp2_session_set_local_window_size(session_, NGHTTP2_FLAG_NONE, 0, 4 * window);
}

Http2::~Http2() { nghttp2_session_del(session_); }

// ------------------------------------------------------------------------------------------- The connection

Task<> Http2::serve() {
  const auto self = shared_from_this();
  writing_ = true;
  asio::co_spawn(shard_->thread, write(), [self](const std::exception_ptr&) {
    self->writing_ = false;
    self->end();
  });
  while (!ended_) {
    const std::string_view received = input_.content();
    if (!received.empty()) {
      const auto used = nghttp2_session_mem_recv(
          session_, reinterpret_cast<const std::uint8_t*>(received.data()), received.size());
      if (used < 0) nghttp2_session_terminate_session(session_, NGHTTP2_PROTOCOL_ERROR);
      input_.consume(received.size());
      wake_->all();
    }
    if (!nghttp2_session_want_read(session_)) break;
    // Who asks for much and takes nothing waits until he has.
    while (!ended_ && nghttp2_session_get_outbound_queue_size(session_) > most_waiting)
      co_await wake_->wait();
    auto [error, count] = co_await socket_.async_read_some(input_.space(1, body_buffer), result);
    input_.received(count);
    if (error) end();
  }
  while (writing_ && !ended_) co_await wake_->wait();  // what the client should still hear
  end();
  while (writing_ || !working_.empty()) co_await wake_->wait();
}

Task<> Http2::write() {
  std::string output;
  while (!ended_) {
    output.clear();
    const std::uint8_t* bytes = nullptr;
    ssize_t count = 0;
    while (output.size() < body_buffer && (count = nghttp2_session_mem_send(session_, &bytes)) > 0)
      output.append(text(bytes, count));
    if (count < 0) co_return;
    if (output.empty()) {
      if (!nghttp2_session_want_read(session_) && !nghttp2_session_want_write(session_)) co_return;
      co_await wake_->wait();
      continue;
    }
    wake_->all();  // pieces of responses have gone
    write_since_ = shard_->now;
    auto [error, written] = co_await asio::async_write(socket_, asio::buffer(output), result);
    write_since_ = Clock::time_point::max();
    if (error) co_return;
  }
}

void Http2::end() {
  if (std::exchange(ended_, true)) return;
  while (!requests_.empty()) closed(requests_.begin()->first);
  boost::system::error_code ignored;
  socket_.close(ignored);
  wake_->all();
}

void Http2::check() {
  const ServerOptions& options = shard_->options;
  const auto now = shard_->now;
  if (now - std::min(write_since_, now) > options.idle_time) return end();
  if (idle() && now - idle_since_ > (nghttp2_session_get_last_proc_stream_id(session_) ? options.idle_time
                                                                                       : options.head_time))
    return end();
  for (auto next = requests_.begin(); next != requests_.end();) {
    const auto exchange = (next++)->second;
    const auto waited = now - exchange->since;
    if (!exchange->started && waited > options.head_time) reset(exchange->stream, NGHTTP2_CANCEL);
    if (exchange->awaited && waited > options.idle_time) exchange->expired = true;
    if (!exchange->sending.empty() && waited > options.idle_time) reset(exchange->stream, NGHTTP2_CANCEL);
  }
  wake_->all();
}

void Http2::stop() {
  nghttp2_submit_goaway(session_, NGHTTP2_FLAG_NONE, nghttp2_session_get_last_proc_stream_id(session_),
                        NGHTTP2_NO_ERROR, nullptr, 0);
  if (idle()) end();
  wake_->all();
}

void Http2::abort() {
  const auto working = working_;
  end();
  for (const auto& exchange : working) exchange->abort.emit(asio::cancellation_type::terminal);
}

// --------------------------------------------------------------------------------------------- The requests

void Http2::begin(int stream) {
  auto exchange = std::make_shared<Exchange>();
  exchange->stream = stream;
  exchange->request.peer = peer_;
  exchange->since = shard_->now;
  requests_.emplace(stream, std::move(exchange));
}

void Http2::closed(int stream) {
  const auto found = requests_.find(stream);
  if (found == requests_.end()) return;
  const auto exchange = found->second;
  requests_.erase(found);
  exchange->closed = true;
  exchange->sending = {};
  nghttp2_session_consume_connection(session_, std::exchange(exchange->received, {}).size());
  if (working_.contains(exchange)) exchange->request.gone.raise();
  // Nothing comes whose sending could show that nobody listens.
  if (exchange->body_awaited)
    asio::post(shard_->thread, [exchange] { exchange->abort.emit(asio::cancellation_type::terminal); });
  if (requests_.empty()) idle_since_ = shard_->now;
  wake_->all();
}

void Http2::reset(int stream, unsigned reason) {
  nghttp2_submit_rst_stream(session_, NGHTTP2_FLAG_NONE, stream, reason);
  wake_->all();
}

// A stream that was opened and reset counts until its work has ended.
void Http2::start(const std::shared_ptr<Exchange>& exchange) {
  exchange->started = true;
  if (working_.size() >= most_requests) {
    if (++refused_ > most_refused) nghttp2_session_terminate_session(session_, NGHTTP2_ENHANCE_YOUR_CALM);
    return reset(exchange->stream, NGHTTP2_REFUSED_STREAM);
  }
  Request& request = exchange->request;
  if (!exchange->cookies.empty()) request.headers.set("cookie", exchange->cookies);
  if (exchange->host && !request.headers.find("host")) request.headers.set("host", *exchange->host);
  if (exchange->host && request.headers.get("host") != *exchange->host) exchange->malformed = true;
  exchange->expects_continue = same_name(request.headers.get("expect"), "100-continue");
  if (const auto length = request.headers.find("content-length"))
    exchange->length = read_number<std::uint64_t>(*length);
  if (!exchange->complete) request.body = Body(std::make_shared<Upload>(weak_from_this(), exchange));
  working_.insert(exchange);
  asio::co_spawn(shard_->thread, answer(exchange),
                 asio::bind_cancellation_slot(exchange->abort.slot(), [self = shared_from_this(),
                                                                       exchange](const std::exception_ptr&) {
                   self->working_.erase(exchange);
                   exchange->request = {};  // the body may hold this
                   self->wake_->all();
                 }));
}

Task<> Http2::answer(std::shared_ptr<Exchange> exchange) {
  Response response;
  if (exchange->head_size > shard_->options.head_size)
    response = reply(431, std::string(reason(431)));
  else if (exchange->malformed)
    response = reply(400, std::string(reason(400)));
  else if (!refusal_.empty())
    response = reply(403, refusal_);
  else
    try {
      response = co_await shard_->handler(exchange->request);
    } catch (const std::exception& error) {
      response = exchange->expired
                     ? reply(408, "Nothing of the request came for " + time_span(shard_->options.idle_time))
                     : answer_to(error, exchange->request, exchange->closed);
    }
  if (!exchange->closed) co_await send(exchange, std::move(response));
}

Task<> Http2::send(std::shared_ptr<Exchange> exchange, Response response) {
  const std::string status = std::to_string(response.status), date = shard_->date();
  const std::optional<std::uint64_t> size = response.body.size();
  const std::string length =
      size ? std::to_string(*size) : std::string(response.headers.get("content-length"));
  const bool empty = response.status == 204 || response.status == 304 || exchange->request.method == "HEAD";

  std::vector<std::string> names;  // in small letters
  names.reserve(response.headers.size());
  std::vector<nghttp2_nv> fields = {field(":status", status)};
  for (const auto [name, value] : response.headers) {
    std::string& small = names.emplace_back(name);
    std::ranges::transform(small, small.begin(), [](unsigned char c) { return std::tolower(c); });
    if (small != "content-length" && small != "connection" && small != "transfer-encoding" &&
        small != "keep-alive" && small != "upgrade")
      fields.push_back(field(small, value));
  }
  constexpr std::size_t before_date = std::string_view("Date: ").size();
  if (!response.headers.find("date"))
    fields.push_back(
        field("date", std::string_view(date).substr(before_date, date.size() - before_date - 2)));
  if (!length.empty() && response.status != 204 && !(empty && length == "0"))
    fields.push_back(field("content-length", length));

  const bool without_body = empty || size == 0;
  nghttp2_data_provider provider = {{.ptr = exchange.get()}, Callbacks::read};
  if (nghttp2_submit_response(session_, exchange->stream, fields.data(), fields.size(),
                              without_body ? nullptr : &provider))
    co_return reset(exchange->stream, NGHTTP2_INTERNAL_ERROR);
  wake_->all();

  std::uint64_t left = size.value_or(UINT64_MAX);
  while (!without_body && !exchange->closed && !exchange->last) {
    std::string_view piece;
    exchange->body_awaited = true;
    try {
      piece = co_await response.body.read();
    } catch (const std::exception& error) {
      exchange->body_awaited = false;
      print_cut_off(error, exchange->request, exchange->closed);
      co_return reset(exchange->stream, NGHTTP2_INTERNAL_ERROR);
    }
    exchange->body_awaited = false;
    if (piece.size() > left || (piece.empty() && size && left > 0))
      co_return reset(exchange->stream, NGHTTP2_INTERNAL_ERROR);
    left -= piece.size();
    if (exchange->closed) co_return;
    exchange->sending = piece;
    exchange->last = piece.empty() || left == 0;
    exchange->since = shard_->now;
    nghttp2_session_resume_data(session_, exchange->stream);
    wake_->all();
    while (!exchange->closed && !exchange->sending.empty()) co_await wake_->wait();
  }
  if (exchange->complete) co_return;
  while (!exchange->closed && nghttp2_session_get_stream_local_close(session_, exchange->stream) == 0)
    co_await wake_->wait();
  // A body that nobody will read needn't be sent. Clients see that by the response, and end it: a reset that
  // comes with the response would make some of them forget that.
  exchange->unwanted = true;
  nghttp2_session_consume(session_, exchange->stream, std::exchange(exchange->received, {}).size());
  wake_->all();
  for (const auto end = shard_->now + time_to_stop; !exchange->closed && shard_->now < end;)
    co_await wake_->wait();
  if (!exchange->closed) reset(exchange->stream, NGHTTP2_NO_ERROR);
}

}  // namespace kivo::http
