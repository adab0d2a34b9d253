// Asks other machines over HTTP and HTTPS.
//
//   Fetched user = co_await fetch({.url = "https://api.example/user", .headers = headers});
//   if (user.status != 200) ...
#pragma once

#include "guests/lib/http_parse.h"
#include "guests/lib/stream.h"

namespace kivo::guests {

struct Outgoing {
  std::string method = "GET";
  std::string url;
  Headers headers = {};
  std::string body = {};
  size_t largest = 1 << 20;  // answer that is taken
  Time limit = 10 * second;  // for all of it
};

struct Fetched {
  int status = 0;  // 0: there is no answer, and `failure` tells why
  Headers headers = {};
  std::string body = {};
  std::string failure = {};
};

// Follows no redirects, which would take secrets along.
Task<Fetched> fetch(Outgoing request);

}  // namespace kivo::guests
