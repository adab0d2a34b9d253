// The server that assistants connect to. It has an address of its own beside the administration's, and runs
// while the user has switched it on.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "api/mcp/calls.h"
#include "api/mcp/protocol.h"
#include "api/oauth/routes.h"
#include "common/async/lock.h"
#include "common/async/loops.h"
#include "common/deadline.h"
#include "common/http/server.h"
#include "common/mutex.h"

namespace kivo::mcp {

class Server {
 public:
  // Keeps its stores in the folder. `pages` is the administration's origin. All of it must outlast the
  // server.
  Server(Loops& loops, std::shared_ptr<projects::Manager> manager, studio::Queries& queries,
         operations::Runner& runner, operations::Operations& journal, const std::filesystem::path& folder,
         std::string pages, OnlineServices online);
  ~Server();

  // Begins with the settings that were kept last. What hinders it is told by status().
  Task<> start();

  // Serves if that failed and is still wanted. False as long as another program has the port.
  Task<bool> retry();

  // Keeps the settings and follows them, without a moment in which nobody answers. After a failure everything
  // is as before.
  Task<> apply(Settings settings);

  struct Status {
    Settings settings;
    std::optional<std::string> url;    // none while it doesn't run
    std::optional<std::string> error;  // why it didn't start with the application
  };
  Status status() const;

  // Answers no more requests; those under way have until then. Calls that have begun belong to the runner.
  Task<> stop(Deadline requests);

  oauth::Origins origins() const;
  const Toolbox& toolbox() const { return toolbox_; }
  const Services& services() const { return services_; }

 private:
  struct Listener;
  struct Window {
    std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
    int count = 0;
  };

  Task<> follow(Settings settings, bool keep);  // by who has the lock
  http::Handler handler(std::string origin);
  http::ServerOptions server_options(const http::Address& address);
  int refusal(const http::Request& request, const std::string& origin);
  bool in_time(std::string_view path);
  Task<http::Response> serve(http::Request& request);
  std::optional<Connection> admit(const http::Request& request, const std::string& profile);
  http::Response unauthorized(const std::string& profile);

  Loops& loops_;
  oauth::Store credentials_;
  Branches branches_;
  SecretRequests secret_requests_;
  Services services_;
  Toolbox toolbox_;
  Calls calls_;
  oauth::Endpoints endpoints_;
  Permits places_{32, 32, 4}, large_messages_{2, 1};  // by credential

  ReadWriteLock lock_;    // over changes
  bool stopped_ = false;  // for good
  std::unique_ptr<Listener> listener_;
  Tasks endings_;  // of former listeners

  mutable Mutex mutex_;  // over all that follows
  Status status_ GUARDED_BY(mutex_);
  Window registrations_ GUARDED_BY(mutex_), authorizations_
      GUARDED_BY(mutex_);  // each with a limit of its own
};

}  // namespace kivo::mcp
