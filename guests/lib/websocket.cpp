#include "guests/lib/websocket.h"

#include "guests/lib/crypto.h"
#include "guests/lib/json.h"
#include "guests/lib/text.h"

namespace kivo::guests {
namespace {

enum Kind { more = 0, text = 1, binary_data = 2, goodbye = 8, ping = 9, pong = 10 };
constexpr size_t most_unread = 4 << 20;

// What all clients together have said in part, and not read yet. Where that is much, those go who are behind.
constexpr size_t most_begun = 64 << 20, most_unread_together = 256 << 20, little = 64 << 10;
size_t begun = 0, unread = 0;

struct Begun {
  size_t size = 0;
  void is(size_t now) { begun += now - std::exchange(size, now); }
  ~Begun() { is(0); }
};

}  // namespace

long frames::read(std::string_view received, Frame& frame) {
  auto byte = [&](size_t at) { return std::uint8_t(received[at]); };
  if (received.size() < 2) return 0;
  const int kind = byte(0) & 0x0f;
  const bool last = byte(0) & 0x80, control = kind & 8;
  const bool known = kind <= binary_data || (kind >= goodbye && kind <= pong);
  if (byte(0) & 0x70 || !(byte(1) & 0x80) || !known || (control && !last)) return -1;
  std::uint64_t size = byte(1) & 0x7f;
  size_t begin = 2;
  if (size >= 126) {
    if (control) return -1;
    const size_t digits = size == 126 ? 2 : 8;
    if (received.size() < 2 + digits) return 0;
    size = 0;
    while (begin < 2 + digits) size = size << 8 | byte(begin++);
  }
  if (size > largest) return -1;
  if (received.size() < begin + 4 + size) return 0;
  frame = {kind, last, std::string(received.substr(begin + 4, size_t(size)))};
  for (size_t i = 0; i < size; ++i) frame.bytes[i] = char(frame.bytes[i] ^ received[begin + i % 4]);
  return long(begin + 4 + size);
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
  response_.headers.set("Sec-WebSocket-Accept",
                        to_base64(hash(HashKind::sha1, key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11")));
  stream_ = co_await response_.upgrade();
  co_return stream_ != nullptr;
}

Task<std::optional<std::string>> WebSocket::read(Time limit) {
  std::string message;
  Begun mine;
  int kind = more;
  while (!closed_) {
    frames::Frame frame;
    const long used = frames::read(stream_->received(), frame);
    if (used == 0) {
      mine.is(message.size() + stream_->received().size());
      if (begun > most_begun && mine.size > little) {
        close(1013, "There is no room for this message just now");
        break;
      }
      if (!co_await stream_->receive(limit)) break;
      continue;
    }
    if (used < 0) {
      close(1002);
      break;
    }
    stream_->use_up(size_t(used));
    if (frame.kind == ping) this->frame(pong, frame.bytes);
    if (frame.kind == goodbye) close(1000);
    if (frame.kind & 8) continue;
    if ((frame.kind == more) != (kind != more)) {  // a piece of nothing, or something new within a message
      close(1002);
      break;
    }
    if (frame.kind != more) kind = frame.kind;
    message += frame.bytes;
    if (message.size() > frames::largest) {
      close(1009);
      break;
    }
    if (!frame.last) continue;
    binary_ = kind == binary_data;
    if (!binary_ && !is_utf8(message)) {
      close(1007);
      break;
    }
    co_return std::move(message);
  }
  closed_ = true;
  while (writing_) co_await written_.wait();  // nobody else uses the socket from here on
  co_return std::nullopt;
}

void WebSocket::send(std::string_view message, bool binary) { frame(binary ? binary_data : text, message); }

void WebSocket::close(int code, std::string_view reason) {
  if (closed_) return;
  frame(goodbye, std::string{char(code >> 8), char(code & 255)} + std::string(reason.substr(0, 100)));
  closed_ = true;
}

void WebSocket::hang_up() {
  closed_ = true;
  stream_->hang_up();
}

void WebSocket::frame(int kind, std::string_view bytes) {
  if (closed_ || !stream_) return;
  const size_t most = unread < most_unread_together / 2 ? most_unread : little;
  if (unread_ > most || unread + bytes.size() > most_unread_together) return hang_up();  // nobody reads there
  const size_t size = bytes.size(), before = out_.size();
  out_ += char(0x80 | kind);
  out_ += char(size < 126 ? size : size <= UINT16_MAX ? 126 : 127);
  const int digits = size < 126 ? 0 : size <= UINT16_MAX ? 2 : 8;
  for (int i = digits; i--;) out_ += char(std::uint64_t(size) >> 8 * i);
  out_ += bytes;
  count(std::int64_t(out_.size() - before));
  if (!writing_) start(write_all());
}

void WebSocket::count(std::int64_t bytes) {
  unread_ += size_t(bytes);
  unread += size_t(bytes);
}

Task<> WebSocket::write_all() {
  writing_ = true;
  while (!out_.empty()) {
    const std::string all = std::exchange(out_, {});
    for (std::string_view rest = all; !rest.empty();) {
      const std::string_view part = rest.substr(0, little);
      if (!co_await stream_->write(part)) {
        closed_ = true;
        out_.clear();
        stream_->hang_up();
        count(-std::int64_t(unread_));
        break;
      }
      count(-std::int64_t(part.size()));
      rest.remove_prefix(part.size());
    }
  }
  writing_ = false;
  written_.raise();
}

}  // namespace kivo::guests
