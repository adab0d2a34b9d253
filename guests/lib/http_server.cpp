/*
 * Serves HTTP/1.1 on sockets that already listen, with one coroutine per listener and one per
 * connection. A greeter accepts a socket and starts a Talk, which reads a head, calls the handler
 * with a Request and a Response, finishes the answer and goes on to the next request while the
 * connection is fit for it. Two shared rooms bound the memory for bodies and the number of
 * requests at a time. When there are too many connections, the one that has kept us waiting
 * longest is hung up on.
 */
#include "guests/lib/http_server.h"

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <list>

#include "guests/lib/json.h"
#include "guests/lib/room.h"
#include "guests/lib/system.h"
#include "guests/lib/text.h"

namespace kivo::guests {
namespace {

constexpr size_t largest_head = 64 << 10, most_clients = 2000;
constexpr Time idle_limit = 5 * minute, head_limit = 30 * second;

Room room(256 << 20);             // for bodies
Room busy(most_clients * 4 / 5);  // requests at a time: those who wait long keep nobody else out

}  // namespace

// Peeks, so the byte stays there for the real reader. Bytes that wait unread hide a close behind
// them, and the client then counts as present. EAGAIN means a quiet but open connection.
bool Presence::gone() const {
  constexpr char farewell = char(0x88);  // of a WebSocket, which then waits for ours
  char byte;
  const ssize_t size = descriptor_ < 0 ? 0 : recv(descriptor_, &byte, 1, MSG_PEEK);
  return size == 0 || (size < 0 && errno != EAGAIN && errno != EINTR) ||
         (size > 0 && upgraded_ && byte == farewell);
}

// Bodies ------------------------------------------------------------------------------------

Request::~Request() { room.give_back(client_, held_); }

// The part lies in the stream's buffer, so it is dropped only when the next call begins, and a
// caller must be done with it by then. An empty part means the end or trouble, which `trouble_`
// tells apart.
Task<std::string_view> Request::read() {
  stream_.use_up(std::exchange(last_, 0));
  // Sent only when a handler first asks for the body, so one that refuses by the headers alone can
  // spare the client the upload.
  if (expects_word_ && !body_.complete()) {
    expects_word_ = false;
    if (!co_await stream_.write("HTTP/1.1 100 Continue\r\n\r\n")) trouble_ = 400;
  }
  while (!body_.complete() && !trouble_) {
    std::string_view part;
    const long used = body_.next(stream_.received(), part);
    if (used < 0) trouble_ = 400;
    if (!part.empty()) {
      last_ = size_t(used);
      co_return part;
    }
    // Bytes without a part belong to the framing, such as a chunk's size line whose data hasn't
    // come yet.
    if (used > 0) stream_.use_up(size_t(used));
    if (used == 0 && !co_await stream_.receive()) trouble_ = 408;
  }
  co_return std::string_view();
}

Task<std::optional<std::string>> Request::text(size_t most) {
  std::string text;
  client_ = client();
  // A declared length that is too large is refused before any of the body is collected. A chunked
  // body has no size, counts as 0 here and is measured below as it comes.
  if (body_.size().value_or(0) > std::int64_t(most)) trouble_ = 413;
  while (true) {
    const std::string_view part = co_await read();
    if (trouble_) co_return std::nullopt;
    if (part.empty()) co_return text;
    if (room.take(client_, part.size()))
      held_ += part.size();
    else
      trouble_ = 503;
    if (text.size() + part.size() > most) trouble_ = 413;
    if (trouble_) co_return std::nullopt;
    text += part;
  }
}

// Answers -----------------------------------------------------------------------------------

std::string Response::head(std::optional<std::int64_t> length) {
  begun_ = true;
  std::string text = "HTTP/1.1 " + std::to_string(status) + ' ' + status_name(status) + "\r\n";
  for (const auto& [name, value] : headers) add_header(text, name, value);
  if (status == 101) {
    text += "Connection: Upgrade\r\n";
  } else {
    if (!stay_) text += "Connection: close\r\n";
    // These two never have a body, so they get neither a length nor chunks.
    if (status == 204 || status == 304) {
    } else if (length) {
      text += "Content-Length: " + std::to_string(*length) + "\r\n";
    } else {
      text += "Transfer-Encoding: chunked\r\n";
    }
  }
  return text += "\r\n";
}

// The first call sends the head, so status, headers and `size` must be set before it. With a
// `size` the pieces go out as they are, without one each becomes a chunk. False tells the handler
// to stop; for HEAD that is no failure, and the connection may stay.
Task<bool> Response::write(std::string_view piece) {
  if (!begun_) {
    const std::string text = head(size);
    if (!co_await stream_.write(text)) co_return stay_ = false;
  }
  if (head_only_) co_return false;
  written_ += std::int64_t(piece.size());
  // An empty piece only sends the head. As a chunk it would have size 0 and end the body.
  if (piece.empty()) co_return true;
  std::string chunk;
  if (!size) {
    static constexpr char digits[] = "0123456789abcdef";
    chunk = "\r\n";
    // Puts hex digits in front, lowest first: 26 gives "a\r\n" and then "1a\r\n".
    for (size_t left = piece.size(); left; left >>= 4) chunk.insert(chunk.begin(), digits[left & 15]);
    chunk.append(piece) += "\r\n";
  }
  const bool fine = co_await stream_.write(size ? piece : chunk);
  if (!fine) stay_ = false;
  co_return fine;
}

Task<Stream*> Response::upgrade() {
  status = 101;
  upgraded_ = true;
  // A connection that now talks another protocol may last long, so it no longer takes a place
  // among the busy requests.
  place_.resize(0);
  const std::string text = head(0);
  co_return co_await stream_.write(text) ? &stream_ : nullptr;
}

// False when the connection is of no more use.
Task<bool> Response::finish(const Request& request) {
  // What follows on an upgraded connection isn't HTTP, so no further request may be read from it.
  if (upgraded_) co_return false;
  bool fine = true;
  if (begun_) {
    if (!size && !head_only_) fine = co_await stream_.write("0\r\n\r\n");
    // After fewer bytes than promised the client would take the next answer for the rest of this
    // one, so the connection has to close.
    if (size && !head_only_) fine = written_ == *size;
    co_return fine ? stay_ : false;
  }
  const size_t length = body.size();
  // An answer below 32 KiB counts as 0: it books no room and goes out in one write with its head.
  // A larger one is written separately, which saves copying it.
  const size_t large = length < 32 << 10 ? 0 : length;
  const std::string client = large ? request.client() : "";
  if (large && !room.take(client, large)) {  // too much is read too slowly
    status = 503;
    headers = {};
    body = json::object({{"message", "There is no room for so large an answer just now"}});
    // The new body is small and books nothing, so this goes no deeper than one level.
    co_return co_await finish(request);
  }
  const bool empty = head_only_ || status == 204 || status == 304;
  std::string text = head(std::int64_t(length));
  if (!empty && !large) text += body;
  fine = co_await stream_.write(text);
  if (fine && !empty && large) fine = co_await stream_.write(body);
  room.give_back(client, large);
  co_return fine ? stay_ : false;
}

// Clients -----------------------------------------------------------------------------------

// One connection, from the first request to the last.
class Talk {
 public:
  Talk(int descriptor, int listener, const Handler& handle)
      : stream_(descriptor),
        presence_(std::make_shared<Presence>(descriptor)),
        listener_(listener),
        handle_(handle) {}
  // Handlers may still hold the Presence. With -1 it reports the client as gone instead of peeking
  // at a descriptor that may by then belong to another connection.
  ~Talk() { presence_->descriptor_ = -1; }

  Task<> run() {
    while (co_await one()) {
    }
    if (!stream_.failure().empty()) co_return;
    // A connection closed while bytes arrive would take the last answer with it.
    shutdown(stream_.descriptor(), SHUT_WR);
    // Reads and drops what still comes, until the client closes too or five seconds are over.
    for (const Time until = now() + 5 * second; now() < until && co_await stream_.receive(until - now());)
      stream_.use_up(stream_.received().size());
  }

  void hang_up() { stream_.hang_up(); }

  Time silent_since() const { return stream_.silent_since(); }
  bool upgraded() const { return presence_->upgraded_; }

 private:
  // Handles one request and tells whether another may follow. Bytes that came along with the
  // previous request are used first, without waiting.
  Task<bool> one() {
    if (stream_.received().empty() && !co_await stream_.receive(idle_limit)) co_return false;

    // One deadline for the whole head, so sending it byte by byte doesn't prolong it.
    const Time until = now() + head_limit;
    size_t size, known = 0;
    while (!(size = head_size(stream_.received(), known))) {
      known = stream_.received().size();
      // Leaves `size` at 0, which becomes the refusal 431 below.
      if (known > largest_head) break;
      if (now() >= until || !co_await stream_.receive(until - now())) co_return false;
    }

    Request request(stream_, presence_);
    request.listener = listener_;
    int refusal = size ? read_head(stream_.received().substr(0, size), request) : 431;
    stream_.use_up(size);
    // Who had to wait until he was greeted may have left.
    const bool changes = request.method != "GET" && request.method != "HEAD";
    // Only for the first request of a connection, and only for one that reads: a change is carried
    // out even if its sender has left.
    if (std::exchange(new_, false) && !changes && presence_->gone()) co_return false;
    if (!refusal) refusal = request.body_.begin(request.headers);
    // Holds its place until this request is answered, and gives it back on every way out.
    Room::Part place(busy, request.client());
    if (!refusal && !place.resize(1)) refusal = 503;
    Response response(stream_, request.method == "HEAD", presence_->upgraded_, place);
    if (refusal) {
      response.status = refusal;
      response.headers.add("Content-Type", "application/json");
      response.body = json::object({{"message", status_name(refusal)}});
      response.stay_ = false;  // nobody knows where the next request begins
    } else {
      response.stay_ = !request.old && !has_word(request.headers.get("connection"), "close");
      request.expects_word_ = same_letters(request.headers.get("expect"), "100-continue");
      co_await handle_(request, response);
      skip_rest(request);
      // If the rest of the body hasn't arrived, closing is cheaper than waiting for it, and its
      // bytes must not be read as the next request.
      if (!request.body_.complete()) response.stay_ = false;
    }
    co_return co_await response.finish(request);
  }

  // Of a body that nobody wanted, as far as it is here.
  void skip_rest(Request& request) {
    stream_.use_up(std::exchange(request.last_, 0));
    std::string_view part;
    for (long used; (used = request.body_.next(stream_.received(), part)) > 0;) stream_.use_up(size_t(used));
  }

  Stream stream_;
  const std::shared_ptr<Presence> presence_;
  const int listener_;
  const Handler& handle_;
  bool new_ = true;
};

namespace {

// Shared by all greeters and talks. A list keeps each Talk at its address while others come and
// go, which their running coroutines rely on.
struct Server {
  std::list<Talk> clients;
  Signal left;
  Handler handle;
  bool shared = false;

  // Sends the one away who has let us wait for longest, be it between two requests or within one. Of those
  // who talk otherwise many are silent for good reasons: they go last, and their handler looks after their
  // number.
  void make_room() {
    // Pairs compare the flag first, so a plain connection silent since 500 goes before an upgraded
    // one silent since 100.
    auto rank = [](const Talk& client) { return std::pair(client.upgraded(), client.silent_since()); };
    Talk* slowest = nullptr;
    for (Talk& client : clients)
      if (client.silent_since() < never && (!slowest || rank(client) < rank(*slowest))) slowest = &client;
    // Only hangs up. The entry disappears when that client's own coroutine ends, which is why
    // greet() then waits for `left`.
    if (slowest) slowest->hang_up();
  }

  Task<> talk(int socket, int listener) {
    clients.emplace_front(socket, listener, handle);
    struct Place {
      Server& server;
      const std::list<Talk>::iterator client;
      // Runs however the talk ends. Erasing comes before the signal, so that whoever wakes up
      // finds the smaller number.
      ~Place() {
        server.clients.erase(client);
        server.left.raise();
      }
    } place{*this, clients.begin()};
    co_await place.client->run();
  }

  Task<> greet(int listener, int number) {
    int some = 1, next = some;  // to greet before the others have a turn: more where they don't keep up
    while (true) {
      // Checked again after each wait, as another greeter may have taken the free place. After a
      // second without a departure one more client is sent away.
      while (clients.size() >= most_clients) {
        make_room();
        co_await left.wait(now() + second);
      }
      const int socket = sys::accept(listener);
      if (socket >= 0) {
        start(talk(socket, number));
        // Unless shared, it accepts until nobody waits. When shared, it pauses after 1, 2, 4 and
        // so on up to 1000 clients, and starts again at 1 once the queue is empty.
        if (!shared || --next) continue;
        co_await sleep_until(now() + 1);
        next = some = std::min(2 * some, 1000);
      } else if (socket == -EAGAIN) {
        next = some = 1;
        co_await readable(listener);
      } else if (socket != -EINTR && socket != -ECONNABORTED) {  // the machine has no more of something
        // Hanging up on a client may free what is short, and the pause keeps this loop from
        // spinning meanwhile.
        make_room();
        co_await sleep_until(now() + 50);
      }
    }
  }
};

}  // namespace

Task<int> serve(std::vector<int> listeners, Handler handle, bool shared) {
  // Static, because every Talk refers to its handler and its list; both must outlive the
  // coroutines started here.
  static Server server;
  server.handle = std::move(handle);
  server.shared = shared;
  // A negative descriptor is skipped but keeps its index, so the number that handlers see in
  // `listener` is still the position in the caller's list.
  for (size_t i = 0; i < listeners.size(); ++i)
    if (listeners[i] >= 0) start(server.greet(listeners[i], int(i)));
  co_await sleep_until(never);
  co_return 0;
}

}  // namespace kivo::guests
