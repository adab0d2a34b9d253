// An edge function's calls: eight at a time, six of them for one client, and each for a minute. Others wait,
// and who has had least comes next.
//
// Nobody has a place while he does nothing: a call takes one when its body is there, up to a megabyte, and
// loses it when its client lets the function wait, for the rest or to take the answer.
//
//   co_await calls->receive(request);
//   co_return co_await calls->answer(request, pass_on(request));
#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <string>

#include "common/async/permits.h"
#include "common/http/message.h"

namespace kivo::proxy {

// Belongs to one thread.
class Calls : public std::enable_shared_from_this<Calls> {
 public:
  explicit Calls(std::string function) : function_(std::move(function)) {}

  // Takes in what has to be there of the request's body. Throws "function_busy" where there is no room.
  Task<> receive(http::Request& request);

  // Waits for a place, and has the call answered there. Throws "function_busy" or "function_timeout".
  Task<http::Response> answer(const http::Request& request, Task<http::Response> work);

 private:
  class Received;
  class Answer;
  Task<Permits::Permit> place(const http::Request& request);

  const std::string function_;
  Permits places_{8, 6};
  std::size_t room_ = 64 << 20;               // for bodies
  std::map<std::string, std::size_t> taken_;  // of it, by clients
};

}  // namespace kivo::proxy
