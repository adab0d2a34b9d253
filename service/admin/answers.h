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

// {"error":MESSAGE}
http::Response refuse(int status, const std::string& message);

http::Response answer(const Json& value, int status = 200);
http::Response answer_text(std::string json, int status = 200);

// The request's body, which has to be sent as JSON.
Task<Json> read_json(http::Request& request);

// A handler whose errors become answers.
http::Handler api(http::Handler handler);

}  // namespace kivo::admin
