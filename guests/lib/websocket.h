// WebSocket, the service's side.
//
//   Task<> handle(Request& request, Response& response) {
//     WebSocket socket(response);
//     if (!co_await socket.accept(request)) co_return;      it has been refused
//     while (auto text = co_await socket.read()) socket.send(*text);
//   }
//
// Any task may send at any time, and never waits: what the client doesn't take yet is kept, up to a limit.
// Where all clients together keep too much, those go who are furthest behind.
#pragma once

#include <deque>

#include "guests/lib/http_server.h"

namespace kivo::guests {

// What many clients are told. It takes memory once, until the last of them has read it.
class SharedText {
 public:
  explicit SharedText(std::string text);
  SharedText(const SharedText&) = delete;
  ~SharedText();
  const std::string text;
};
using SharedTextPtr = std::shared_ptr<const SharedText>;

class WebSocket {
 public:
  explicit WebSocket(Response& response);
  WebSocket(const WebSocket&) = delete;
  ~WebSocket();

  // Answers the upgrade. False if the request is none, or the client has left.
  Task<bool> accept(const Request& request);

  // The next whole message, however many pieces it came in; none when the client has left. Pings are answered
  // meanwhile. A client that says nothing for `limit` is taken for gone. The socket may only be destroyed
  // after this gave none: to end it from here, close() it and read on.
  Task<std::optional<std::string>> read(Time limit = 2 * minute);
  bool binary() const { return binary_; }  // whether the last one was

  void send(std::string_view message, bool binary = false);

  // One text message of these parts.
  void send(std::string_view begin, SharedTextPtr middle, std::string_view end);

  // Says goodbye and why; read() then gives none.
  void close(int code, std::string_view reason = "");

  // Ends it at once, whatever the client does.
  void hang_up();

 private:
  struct Piece {  // of what is sent: one of these
    std::string own = {};
    SharedTextPtr shared = {};
    std::string_view bytes() const { return shared ? shared->text : own; }
  };
  void frame(int kind, std::string_view begin, SharedTextPtr middle = {}, std::string_view end = "");
  void add(std::string_view bytes);
  Task<> write_all();
  static void make_room();

  Response& response_;
  Stream* stream_ = nullptr;
  std::deque<Piece> out_;
  size_t unread_ = 0;  // by the client
  size_t own_ = 0;     // of this, what isn't shared
  size_t begun_ = 0;   // of a message that isn't whole yet
  bool writing_ = false, closed_ = false, hung_up_ = false, binary_ = false;
  Signal written_;
};

namespace frames {  // how messages are cut, for WebSocket and its tests

struct Frame {
  int kind;  // 0 continues, 1 text, 2 binary, 8 close, 9 ping, 10 pong
  bool last;
  std::string bytes;
};

// Takes a client's frame from the beginning of the bytes. Returns its size there, 0 if it isn't whole yet, or
// less than 0 for what no client may send.
long read(std::string_view received, Frame& frame);

constexpr size_t largest = 1 << 20;  // of a frame, and of a message

}  // namespace frames
}  // namespace kivo::guests
