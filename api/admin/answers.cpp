/*
 * Turns values, errors and exceptions into HTTP responses for the administration and reads request
 * bodies as JSON. A handler wrapped by api() returns its response or throws; an ApiError brings
 * its own status and form, and other errors become a 400 through refuse(), except two that the
 * HTTP server handles itself.
 */
#include "api/admin/answers.h"

#include "common/text.h"

namespace kivo::admin {
namespace {

// Parameters and letter case don't count: "Application/JSON; charset=utf-8" is cut to
// "application/json". Types such as "application/problem+json" pass too.
bool is_json(std::string_view content_type) {
  const std::string type = lower_ascii(trim_blanks(cut(content_type, ';')));
  return type == "application/json" || (type.starts_with("application/") && type.ends_with("+json"));
}

}  // namespace

http::Response ApiError::response() const {
  return form_ == Form::json ? refuse(status_, message_) : http::reply(status_, message_);
}

http::Response refuse(int status, const std::string& message) {
  http::Response refusal = answer({{"error", message}}, status);
  if (status == 401) refusal.headers.set("www-authenticate", "Kivo");
  return refusal;
}

http::Response answer(const Json& value, int status) { return answer_text(json::to_text(value), status); }

http::Response answer_text(std::string json, int status) {
  return http::reply(status, std::move(json), "application/json");
}

Task<Json> read_json(http::Request& request) {
  constexpr auto plain = ApiError::Form::plain;
  if (!is_json(request.headers.get("content-type")))
    throw ApiError(415, "Expected request with `Content-Type: application/json`", plain);
  std::string text;
  try {
    text = co_await request.body.text();
  } catch (const Error& error) {
    // Only a body that is too long gets an answer here. Other failures go on to api(), which
    // leaves a closed connection or a malformed body to the server.
    if (error.code() != "body_too_large") throw;
    throw ApiError(413, "Failed to buffer the request body: length limit exceeded", plain);
  }
  try {
    co_return json::parse(text);
  } catch (const Error& error) {
    throw ApiError(400, "Failed to parse the request body as JSON: " + error.message(), plain);
  }
}

http::Handler api(http::Handler handler) {
  return [handler = std::move(handler)](http::Request& request) -> Task<http::Response> {
    try {
      co_return co_await handler(request);
    } catch (const ApiError& error) {
      co_return error.response();
    } catch (const std::exception&) {
      const Error error = Error::current();
      if (error.code() == "closed" || error.code() == "bad_body") throw;  // the server's own to answer
      co_return refuse(400, error.message());
    }
  };
}

}  // namespace kivo::admin
