// WebSocket, the service's side.
//
//   Task<> handle(Request& request, Response& response) {
//     WebSocket socket(response);
//     if (!co_await socket.accept(request)) co_return;      it has been refused
//     while (auto text = co_await socket.read()) socket.send(*text);
//   }
//
// Any task may send at any time, and never waits: what the client doesn't take yet is kept, up to a limit.
#pragma once

#include "guests/lib/http_server.h"

namespace kivo::guests {

class WebSocket {
 public:
  explicit WebSocket(Response& response) : response_(response) {}
  WebSocket(const WebSocket&) = delete;

  // Answers the upgrade. False if the request is none, or the client has left.
  Task<bool> accept(const Request& request);

  // The next whole message, however many pieces it came in; none when the client has left. Pings are answered
  // meanwhile. A client that says nothing for `limit` is taken for gone. The socket may only be destroyed
  // after this gave none: to end it from here, close() it and read on.
  Task<std::optional<std::string>> read(Time limit = 2 * minute);
  bool binary() const { return binary_; }  // whether the last one was

  void send(std::string_view message, bool binary = false);

  // Says goodbye and why; read() then gives none.
  void close(int code, std::string_view reason = "");

  // Ends it at once, whatever the client does.
  void hang_up();

 private:
  void frame(int kind, std::string_view bytes);
  void count(std::int64_t bytes);
  Task<> write_all();

  Response& response_;
  Stream* stream_ = nullptr;
  std::string out_;
  size_t unread_ = 0;  // by the client
  bool writing_ = false, closed_ = false, binary_ = false;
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
