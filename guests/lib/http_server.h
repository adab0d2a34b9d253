// Serves HTTP/1.1 to many clients at a time.
//
//   Task<> handle(Request& request, Response& response) {
//     auto body = co_await request.text(1 << 20);
//     if (!body) co_return refuse(response, request.trouble());
//     response.body = json::object({{"size", body->size()}});
//   }
//   Task<int> program() { co_return co_await serve({sys::given_listener(0)}, handle); }
//
// Bodies may also come and go piece by piece, whatever their size. A client that is slow or silent costs a
// few kilobytes and no time; when there are very many, those who have been silent for longest have to go.
#pragma once

#include <functional>

#include "guests/lib/http_parse.h"
#include "guests/lib/room.h"
#include "guests/lib/stream.h"

namespace kivo::guests {

// Tells whether the client of a request is still there, also when the request is over.
class Presence {
 public:
  explicit Presence(int descriptor) : descriptor_(descriptor) {}
  bool gone() const;

 private:
  friend class Talk;
  int descriptor_;
  bool upgraded_ = false;  // to a WebSocket
};

class Request : public RequestHead {
 public:
  Request(Stream& stream, std::shared_ptr<const Presence> presence)
      : presence(std::move(presence)), stream_(stream) {}
  Request(const Request&) = delete;
  ~Request();

  int listener = 0;  // by its number in serve()
  const std::shared_ptr<const Presence> presence;

  // The next part of the body, which lasts until the next call. Empty at the end, and when there is
  // trouble().
  Task<std::string_view> read();

  // All of it. None if it has more than `most` bytes, or never came whole: then trouble() tells.
  Task<std::optional<std::string>> text(size_t most);

  // Why the body can't be read, as a status: 0 if it can, 400, 408, 413, or 503 when the client has sent more
  // than he leaves room for others.
  int trouble() const { return trouble_; }

  std::optional<std::int64_t> size() const { return body_.size(); }  // of the body, if it was told

  void hang_up() { stream_.hang_up(); }  // for others than its handler, whose read() ends then

 private:
  friend class Talk;
  Stream& stream_;
  BodyReader body_;
  std::string client_;  // who holds so much:
  size_t held_ = 0, last_ = 0;
  int trouble_ = 0;
  bool expects_word_ = false;  // before it sends its body
};

class Response {
 public:
  Response(Stream& stream, bool head_only, bool& upgraded, Room::Part& place)
      : stream_(stream), head_only_(head_only), upgraded_(upgraded), place_(place) {}
  Response(const Response&) = delete;

  int status = 200;
  Headers headers;
  std::string body;

  // Sends a body piece by piece instead, beginning with the head: in chunks, unless `size` tells how much
  // will come. False when nobody wants more.
  Task<bool> write(std::string_view piece);
  std::optional<std::int64_t> size;

  // Sends the head, with status 101, and gives the connection for other talk. It ends when the handler does.
  Task<Stream*> upgrade();

 private:
  friend class Talk;
  std::string head(std::optional<std::int64_t> length);
  Task<bool> finish(const Request& request);

  Stream& stream_;
  const bool head_only_;
  bool& upgraded_;  // of the connection
  Room::Part& place_;
  bool stay_ = true;  // connected afterwards
  bool begun_ = false;
  std::int64_t written_ = 0;
};

using Handler = std::function<Task<>(Request&, Response&)>;

// Serves until the service is asked to end. Where others share the listeners, each takes its part of the
// clients.
Task<int> serve(std::vector<int> listeners, Handler handle, bool shared = false);

}  // namespace kivo::guests
