// One project's runtime host, from its start to its end.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/async/task.h"
#include "common/desktop_protocol.h"
#include "common/http/address.h"
#include "core/installation/telemetry.h"
#include "core/records/project.h"
#include "core/secrets/secrets.h"

namespace kivo::supervision {

// The edge functions that it serves.
struct FunctionLaunch {
  std::vector<desktop::Function> functions;
  std::map<std::string, std::uint64_t> versions = {};  // of these, for what they print
  std::optional<std::filesystem::path> addon;          // which they need
  std::map<std::string, std::string> environment;      // besides their secrets
  std::vector<std::string> outbound;                   // "host:port" that they may reach besides
  std::shared_ptr<void> lease;                         // keeps the add-on in its place while the runtime runs
};

// Of a runtime that was told to end, before its group is killed. One that stands still, as after SIGSTOP,
// writes nothing that is worth waiting for.
constexpr Duration longest_shutdown = std::chrono::seconds(35), longest_standstill = std::chrono::seconds(5);

struct Launch {
  std::filesystem::path runtime_program;
  records::Project project;
  secrets::Secrets secrets;
  std::filesystem::path project_directory;
  std::filesystem::path cache_directory;  // shared by all projects
  std::string public_url;
  std::string function_api_url;
  std::string function_client;  // the address from which functions ask there
  std::string gateway_token;
  std::shared_ptr<installation::Telemetry> telemetry;
  FunctionLaunch functions = {};
  bool has_database = true;  // without one it serves functions alone, and stands within a moment

  Duration ready_time = std::chrono::minutes(5);  // to take its configuration and answer
  Duration shutdown_time = longest_shutdown;
};

// A runtime that is ready. Whoever holds it owns the process and all that it started:
// dropped without stop(), the whole group is killed.
class Runtime {
 public:
  Runtime(Runtime&&) noexcept;
  Runtime& operator=(Runtime&&) noexcept;
  ~Runtime();

  const http::Address& address() const;  // of its front proxy
  int process_id() const;
  const std::map<std::string, std::string>& function_troubles() const;  // why some didn't start

  // Returns when the process has ended, by itself or through stop().
  Task<> ended() const;

  // Asks the runtime to shut down, and kills its group when that takes too long.
  // Throws when it didn't end in order; the message is the failure that it logged last,
  // if there was a known one.
  Task<> stop();

  // Ends it at once, from any thread, also while somebody waits for stop().
  void kill() const;

  // The last known kind of failure in its output.
  std::optional<std::string> last_failure() const;

 private:
  struct State;
  friend Task<Runtime> launch(Launch);
  explicit Runtime(std::shared_ptr<State> state);
  std::shared_ptr<State> state_;
};

// Returns when an earlier runtime, which may still be shutting down, has let go of the project's data and of
// its database's port. One that an application has left behind is killed after `limit`; throws when somebody
// else keeps the data.
Task<> wait_for_earlier_runtime(std::filesystem::path project_directory, Duration limit = longest_shutdown);

// Starts the runtime and returns when it is ready. Waits for an earlier one to let go of
// the project's data first. After a failure, or when the caller is cancelled, nothing of
// it runs any more.
Task<Runtime> launch(Launch launch);

}  // namespace kivo::supervision
