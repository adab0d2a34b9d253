// Requests to servers outside of this machine.
//
//   https::Answer answer = co_await https::send({.url = "https://example.com/notes?id=5"});
#pragma once

#include <cstdint>
#include <string>

#include "common/http/message.h"

namespace kivo::https {

struct Request {
  std::string method = "GET";
  std::string url;
  http::Headers headers = {};
  std::string body = {};
};

struct Answer {
  int status = 0;
  http::Headers headers;
  std::string body;  // empty where the status is none of success
};

constexpr std::uint64_t largest_answer = 2 << 20;

// Goes straight to the server: neither a proxy nor a redirect counts. Takes 15 seconds at most, 5 of them to
// reach the server. Errors have the codes "unreachable" (with the reason), "timed_out" and "too_large".
Task<Answer> send(Request request);

}  // namespace kivo::https
