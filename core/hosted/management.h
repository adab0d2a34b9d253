// The hosted platform's management API, as one account may use it.
//
//   const ManagementClient client(platform, access_token);
//   const Json projects = co_await client.get("/projects");
//
// What stands in a path has been checked before (rules.h).
#pragma once

#include <optional>
#include <string>

#include "common/async/task.h"
#include "common/json.h"
#include "core/hosted/platform.h"

namespace kivo::hosted {

class ManagementClient {
 public:
  ManagementClient(const Platform& platform, std::string access_token);

  // The answer, null where there is none. Errors are sentences for the user and hold nothing of what the
  // platform said. They have the code "refused" where it surely did nothing, because of the token, the plan
  // or the rate limit, and "unanswered" where nobody knows. Only get() is tried again when the platform is
  // busy or out of reach.
  Task<Json> get(std::string path) const;
  Task<Json> post(std::string path, Json body) const;
  Task<Json> patch(std::string path, Json body) const;

  // Anything else than JSON, which the platform may work on for three minutes.
  Task<Json> upload(std::string path, std::string type, std::string body) const;

 private:
  struct Body {
    std::string type, bytes;
  };
  Task<Json> send(std::string method, std::string path, Body body, Duration time) const;

  std::string url_, access_token_;
};

// The member of an object, where it is a text.
std::optional<std::string> text_of(const Json& answer, const char* member);

}  // namespace kivo::hosted
