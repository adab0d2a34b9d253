// How the administration answers and refuses.
#pragma once

#include <exception>
#include <string>

#include "common/error.h"
#include "common/http/router.h"
#include "common/json.h"
#include "common/record.h"

namespace kivo::admin {

// Thrown by a handler to answer with a status of its own. Any other error answers 400 with
// its outermost message.
class ApiError : public std::exception {
 public:
  enum class Form { json, plain };
  ApiError(int status, std::string message, Form form = Form::json)
      : status_(status), message_(std::move(message)), form_(form) {}

  const char* what() const noexcept override { return message_.c_str(); }
  http::Response response() const;

 private:
  int status_;
  std::string message_;
  Form form_;
};

// {"error":MESSAGE}. A 401 has `WWW-Authenticate: Kivo`, by which pages know it from a 401 of a project that
// this server passes on.
http::Response refuse(int status, const std::string& message);

http::Response answer(const Json& value, int status = 200);
http::Response answer_text(std::string json, int status = 200);

// The request's body, which has to be sent as JSON.
Task<Json> read_json(http::Request& request);

// The same as a record. Answers 422 where it doesn't fit.
template <class T>
Task<T> read_record(http::Request& request) {
  const Json body = co_await read_json(request);
  try {
    co_return record::from_json<T>(body);
  } catch (const Error& error) {
    throw ApiError(422, "Failed to deserialize the JSON body into the target type: " + error.message(),
                   ApiError::Form::plain);
  }
}

// A handler whose errors become answers.
http::Handler api(http::Handler handler);

}  // namespace kivo::admin
