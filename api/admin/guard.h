// What stands before every handler of the administration.
#pragma once

#include <optional>
#include <string>

#include "api/admin/auth.h"
#include "common/http/router.h"

namespace kivo::admin {

// The only address under which the administration answers.
struct Origin {
  std::string text;  // "http://127.0.0.1:54330"
  std::string host;  // "127.0.0.1:54330"

  bool secure() const { return text.starts_with("https:"); }
};

// The cookie's value, if the request has exactly one of that name.
std::optional<std::string> cookie(const http::Headers& headers, std::string_view name);

// Lets a request pass that is addressed to `origin`, comes from its own pages, and belongs
// to a session where one is needed. `auth` must outlast the handler.
http::Handler guarded(http::Handler handler, Origin origin, const Auth& auth);

// Adds the headers that keep browsers from misusing any answer.
http::Handler with_security_headers(http::Handler handler);

}  // namespace kivo::admin
