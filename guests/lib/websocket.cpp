/*
 * Speaks the service's half of WebSocket: accept() upgrades an HTTP request, read() joins a
 * client's frames into whole messages, and sending queues frames that a single write_all() task
 * hands to the stream. Control frames are dealt with inside read(), so pings are only answered
 * while somebody reads. The sockets share the count `kept` and the list `all`, through which
 * make_room() ends whoever is furthest behind once the total is too high. After closing, read()
 * waits for the writer to finish, since that task still uses the socket.
 */
#include "guests/lib/websocket.h"

#include <algorithm>
#include <vector>

#include "guests/lib/crypto.h"
#include "guests/lib/json.h"
#include "guests/lib/text.h"

namespace kivo::guests {
namespace {

enum Kind { more = 0, text = 1, binary_data = 2, goodbye = 8, ping = 9, pong = 10 };
constexpr size_t most_unread = 4 << 20, piece = 64 << 10;  // of one client

// What all clients together have said in part, and not read yet.
constexpr size_t most_kept = 256 << 20;
size_t kept = 0;
std::vector<WebSocket*> all;

}  // namespace

long frames::read(std::string_view received, Frame& frame) {
  auto byte = [&](size_t at) { return std::uint8_t(received[at]); };
  if (received.size() < 2) return 0;
  const int kind = byte(0) & 0x0f;
  const bool last = byte(0) & 0x80, control = kind & 8;
  const bool known = kind <= binary_data || (kind >= goodbye && kind <= pong);
  // Refused are reserved bits, a frame without a mask, an unknown kind, and a control frame cut
  // into pieces.
  if (byte(0) & 0x70 || !(byte(1) & 0x80) || !known || (control && !last)) return -1;
  std::uint64_t size = byte(1) & 0x7f;
  size_t begin = 2;
  if (size >= 126) {
    if (control) return -1;
    const size_t digits = size == 126 ? 2 : 8;
    if (received.size() < 2 + digits) return 0;
    // The longer sizes come with the highest byte first: 1 and 44 make 1 << 8 | 44 = 300.
    size = 0;
    while (begin < 2 + digits) size = size << 8 | byte(begin++);
  }
  // Checked before the payload has arrived, so nobody makes us collect a frame that would be
  // refused anyway. It also keeps the sum below from overflowing.
  if (size > largest) return -1;
  if (received.size() < begin + 4 + size) return 0;
  frame = {kind, last, std::string(received.substr(begin + 4, size_t(size)))};
  // The four bytes of the mask stand right before the payload and repeat over it. A masked "Hi"
  // takes 2 + 4 + 2 = 8 bytes.
  for (size_t i = 0; i < size; ++i) frame.bytes[i] = char(frame.bytes[i] ^ received[begin + i % 4]);
  return long(begin + 4 + size);
}

// Counted once here, however many sockets queue it. The parameter has been moved from, hence
// `this->`.
SharedText::SharedText(std::string text) : text(std::move(text)) { kept += this->text.size(); }
SharedText::~SharedText() { kept -= text.size(); }

WebSocket::WebSocket(Response& response) : response_(response) { all.push_back(this); }
WebSocket::~WebSocket() {
  std::erase(all, this);
  kept -= begun_;
}

Task<bool> WebSocket::accept(const Request& request) {
  const std::string key = request.headers.get("sec-websocket-key");
  const bool fine = request.method == "GET" && has_word(request.headers.get("upgrade"), "websocket") &&
                    request.headers.get("sec-websocket-version") == "13" &&
                    from_base64(key).value_or("").size() == 16;
  if (!fine) {
    response_.status = 400;
    response_.headers.set("Sec-WebSocket-Version", "13");
    response_.headers.set("Content-Type", "application/json");
    response_.body = json::object({{"message", "This address is for WebSocket"}});
    co_return false;
  }
  response_.headers.set("Upgrade", "websocket");
  // The key goes into the hash as the text that was sent, not as the 16 bytes it stands for.
  response_.headers.set("Sec-WebSocket-Accept",
                        to_base64(hash(HashKind::sha1, key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11")));
  stream_ = co_await response_.upgrade();
  co_return stream_ != nullptr;
}

Task<std::optional<std::string>> WebSocket::read(Time limit) {
  std::string message;
  // Replaces this socket's share of `kept`. Going from 100 to 30 wraps around in the subtraction,
  // and the addition wraps back, so `kept` falls by 70.
  auto begun = [this](size_t size) { kept += size - std::exchange(begun_, size); };
  int kind = more;
  while (!closed_) {
    frames::Frame frame;
    const long used = frames::read(stream_->received(), frame);
    if (used == 0) {
      begun(message.size() + stream_->received().size());
      make_room();
      // make_room() may just have hung up this very socket.
      if (closed_ || !co_await stream_->receive(limit)) break;
      continue;
    }
    if (used < 0) {
      close(1002);
      break;
    }
    stream_->use_up(size_t(used));
    if (frame.kind == ping) this->frame(pong, frame.bytes);
    if (frame.kind == goodbye) close(1000);
    // Control frames may stand between the pieces of a message, so they leave `kind` and `message`
    // alone.
    if (frame.kind & 8) continue;
    if ((frame.kind == more) != (kind != more)) {  // a piece of nothing, or something new within a message
      close(1002);
      break;
    }
    if (frame.kind != more) kind = frame.kind;
    message += frame.bytes;
    // Each frame is within the limit by itself, but many pieces together may not be.
    if (message.size() > frames::largest) {
      close(1009);
      break;
    }
    if (!frame.last) continue;
    binary_ = kind == binary_data;
    // Looked at only when whole, because a character may be split between two pieces.
    if (!binary_ && !is_utf8(message)) {
      close(1007);
      break;
    }
    begun(0);
    co_return std::move(message);
  }
  closed_ = true;
  while (writing_) co_await written_.wait();  // nobody else uses the socket from here on
  co_return std::nullopt;
}

void WebSocket::send(std::string_view message, bool binary) { frame(binary ? binary_data : text, message); }
void WebSocket::send(std::string_view begin, SharedTextPtr middle, std::string_view end) {
  frame(text, begin, std::move(middle), end);
}

void WebSocket::close(int code, std::string_view reason) {
  if (closed_) return;
  // The code goes first, high byte before low: 1000 becomes 3 and 232. With at most 100 bytes of
  // reason the payload stays under the 126 where a control frame would need a longer size. It has
  // to be queued before `closed_` is set, as frame() drops everything after that.
  frame(goodbye, std::string{char(code >> 8), char(code & 255)} + std::string(reason.substr(0, 100)));
  closed_ = true;
}

void WebSocket::hang_up() {
  closed_ = hung_up_ = true;
  // A piece that write_all() has already taken out isn't in the queue; write_all() subtracts that
  // one from `unread_` itself.
  for (const Piece& piece : out_) unread_ -= piece.bytes().size();
  out_.clear();
  kept -= std::exchange(own_, 0) + std::exchange(begun_, 0);
  if (stream_) stream_->hang_up();
}

// So others keep their connection, whatever somebody has us keep for him.
void WebSocket::make_room() {
  if (kept <= most_kept) return;
  // Shared text counts in full for each socket that hasn't sent it, though `kept` has it once.
  // Those already hung up count as 0, so that they aren't chosen again.
  const auto behind = [](const WebSocket* one) { return one->hung_up_ ? 0 : one->unread_ + one->begun_; };
  (*std::ranges::max_element(all, {}, behind))->hang_up();
}

void WebSocket::frame(int kind, std::string_view begin, SharedTextPtr middle, std::string_view end) {
  if (closed_ || !stream_) return;
  // Looks at what was queued before, so one message may go beyond the limit; the next one then
  // ends the connection.
  if (unread_ > most_unread) return hang_up();  // nobody reads there
  const size_t size = begin.size() + (middle ? middle->text.size() : 0) + end.size();
  // The service's frames are whole and without a mask. A text of 300 bytes begins with 0x81, 126,
  // 1, 44.
  std::string head{char(0x80 | kind), char(size < 126 ? size : size <= UINT16_MAX ? 126 : 127)};
  const int digits = size < 126 ? 0 : size <= UINT16_MAX ? 2 : 8;
  for (int i = digits; i--;) head += char(std::uint64_t(size) >> 8 * i);
  add(head);
  add(begin);
  if (middle && middle->text.size() > piece / 4) {
    // Neither `own_` nor `kept` grows here, since SharedText has counted itself.
    unread_ += middle->text.size();
    out_.push_back({.shared = std::move(middle)});
  } else if (middle) {
    add(middle->text);  // to send it together with the rest is quicker
  }
  add(end);
  make_room();
  if (!writing_ && !closed_) start(write_all());
}

void WebSocket::add(std::string_view bytes) {
  if (bytes.empty()) return;
  if (out_.empty() || out_.back().shared || out_.back().own.size() > piece) out_.emplace_back();
  out_.back().own += bytes;
  unread_ += bytes.size();
  own_ += bytes.size();
  kept += bytes.size();
}

Task<> WebSocket::write_all() {
  writing_ = true;
  while (!out_.empty()) {
    // Taken out of the queue before the wait, so that neither add() nor hang_up() touches the
    // bytes being written.
    const Piece next = std::move(out_.front());
    out_.pop_front();
    for (std::string_view rest = next.bytes(); !rest.empty();) {
      const std::string_view part = rest.substr(0, piece);
      // After hanging up the loop runs on without writing, which brings `unread_` down by the
      // rest.
      if (!hung_up_ && !co_await stream_->write(part)) hang_up();
      unread_ -= part.size();
      rest.remove_prefix(part.size());
    }
    // hang_up() sets `own_` to 0 and takes it off `kept`, this piece included; the smaller of the
    // two avoids subtracting it twice.
    const size_t own = std::min(own_, next.own.size());  // it may have been given up meanwhile
    own_ -= own;
    kept -= own;
  }
  writing_ = false;
  written_.raise();
}

}  // namespace kivo::guests
