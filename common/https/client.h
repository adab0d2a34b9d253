// Requests to servers outside of this machine.
//
//   https::Answer answer = co_await https::send({.url = "https://example.com/notes?id=5"});
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "common/http/message.h"

namespace kivo::https {

struct Limits {
  Duration connect_time = std::chrono::seconds(5);
  Duration total_time = std::chrono::seconds(15);  // with the time to connect; 0: any
  Duration stall_time = {};                        // in which nothing moves; 0: any
  std::uint64_t answer = 2 << 20;                  // bytes of its body
};

// A connection that stays open for the next request. Only one can use it at a time.
using Line = std::shared_ptr<void>;
Line open_line();

struct Request {
  std::string method = "GET";
  std::string url;
  http::Headers headers = {};
  std::string body = {};
  Limits limits = {};
  Line line = {};  // without one, the connection ends with the request

  // Gets the body of a good answer as it arrives, in place of `Answer::body`, on another thread. What it
  // throws ends the request, and comes out of send().
  std::function<void(std::string_view piece)> receive = {};

  // The only length that the body of a good answer may have, as far as the server says it in advance.
  std::optional<std::uint64_t> length = {};
};

struct Answer {
  int status = 0;
  http::Headers headers;
  std::string body;  // empty where the status is none of success
};

// Goes straight to the server: neither a proxy nor a redirect counts. Errors have the codes "unreachable"
// (with the reason), "timed_out", "too_large", "wrong_length", and "interrupted" when a good answer had begun
// to arrive.
Task<Answer> send(Request request);

}  // namespace kivo::https
