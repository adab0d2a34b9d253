// What servers and clients exchange: requests, responses, their bodies, and connections taken over from HTTP.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "common/async/signal.h"
#include "common/async/task.h"
#include "common/http/address.h"
#include "common/http/headers.h"

namespace kivo::http {

// A body is read once, piece by piece, as it arrives; whoever doesn't read holds the sender back.
// Copies are the same body. Reading that of a request throws Error with the codes "body_too_large",
// "bad_body" (broken framing) and "body_ended" (too early), which a server answers by itself when a handler
// lets them pass; for that of a response see client.h.
class Body {
 public:
  class Source {
   public:
    virtual ~Source() = default;
    virtual Task<std::string_view> read() = 0;  // as Body::read
    virtual std::optional<std::uint64_t> size() const { return std::nullopt; }
  };

  Body() = default;  // empty
  Body(std::string content);
  Body(const char* content) : Body(std::string(content)) {}
  Body(std::shared_ptr<Source> source) : source_(std::move(source)) {}

  // The next piece, never empty before the end. Valid until the next call.
  Task<std::string_view> read();

  // All that is left.
  Task<std::string> text();

  // From now on more than `bytes` in total are an error. Replaces an earlier limit, such as the route's.
  void limit(std::uint64_t bytes) { limit_ = bytes; }

  // Of the whole body, where the sender has told.
  std::optional<std::uint64_t> size() const;

  // The content, when it lies in memory whole and unread.
  const std::string* content() const { return source_ ? nullptr : &content_; }

 private:
  std::string content_;
  std::shared_ptr<Source> source_;
  std::uint64_t limit_ = UINT64_MAX, read_ = 0;
};

// The bytes of a connection after an upgrade. Copies are the same connection, which closes with the last.
class Stream {
 public:
  struct Connection;

  Stream() = default;
  explicit Stream(std::shared_ptr<Connection> connection) : connection_(std::move(connection)) {}
  explicit operator bool() const { return connection_ != nullptr; }

  Task<std::string_view> read() const;  // "" at the end; valid until the next call
  Task<> write(std::string_view bytes) const;
  void end() const;    // no more is written; reading goes on
  void close() const;  // ends all waits

 private:
  std::shared_ptr<Connection> connection_;
};

// Copies both ways until both sides have ended or one fails; the end of one way is passed on.
Task<> tunnel(Stream a, Stream b);

struct Request {
  std::string method = "GET";
  std::string target = "/";  // as on the wire: neither decoded nor normalised; may be "http://host/path"
  Headers headers;
  Body body;

  // The parts of the target, undecoded. The path is "/" when an absolute target has none, and "" for CONNECT.
  std::string_view path() const;
  std::optional<std::string_view> query() const;  // without the "?"
  std::string path_and_query() const;
  std::string_view authority() const;  // of an absolute target, else ""

  // Set by a server.
  Address peer;
  std::vector<std::pair<std::string, std::string>> parameters;  // of the route's pattern, decoded
  const std::string& parameter(std::string_view name) const;

  // Raised when the client hangs up early, but not before the body has been read to its end. A handler isn't
  // torn down: it asks, or writes `co_await until(request.gone, ...)`. What is sent on with this ends, too.
  Signal gone;
};

// The address of who sent the request, for limits: what the last proxy before this machine saw, else the
// connection's own. Of IPv6 it is that of the whole line, as each has very many. "unknown" where a proxy
// tells something else.
std::string client_address(const Request& request);

struct Response {
  int status = 200;
  Headers headers;  // Content-Length, Transfer-Encoding and Connection are written without being given
  Body body;

  // With status 101: gets the connection once the head is sent.
  std::function<Task<>(Stream)> take_over;
};

// The usual responses in one line: reply(404, "no such project"), reply(200, json, "application/json").
Response reply(int status, std::string body = "",
               std::string_view content_type = "text/plain; charset=utf-8");

// The standard phrase: "Not Found".
std::string_view reason(int status);

}  // namespace kivo::http
