// Reads a runtime's standard error for as long as it runs.
#pragma once

#include <atomic>
#include <chrono>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "common/async/task.h"
#include "common/error.h"
#include "common/fd.h"
#include "common/mutex.h"
#include "core/installation/telemetry.h"
#include "core/supervision/redaction.h"

namespace kivo::supervision {

// The last known kind of failure in a runtime's output, for whoever wants to know why it ended; the end of a
// service doesn't take the place of its cause.
class LastFailure {
 public:
  std::optional<Error> get() const {
    Lock lock(mutex_);
    if (Clock::now() - said_ > memory) return std::nullopt;
    return failure_;
  }
  void set(Error failure) {
    Lock lock(mutex_);
    failure_ = std::move(failure);
    said_ = Clock::now();
  }

  // Why the runtime itself says that it didn't start, without secrets.
  std::optional<Error> own_words() const {
    Lock lock(mutex_);
    return own_words_;
  }
  void set_own_words(Error line) {
    Lock lock(mutex_);
    own_words_ = std::move(line);
  }

  // From when on the output is also about what clients of the database do.
  std::atomic<bool> serves = false;

 private:
  using Clock = std::chrono::steady_clock;

  static constexpr auto memory = std::chrono::minutes(6);  // longer than a start may take

  mutable Mutex mutex_;
  std::optional<Error> failure_ GUARDED_BY(mutex_), own_words_ GUARDED_BY(mutex_);
  Clock::time_point said_ GUARDED_BY(mutex_);
};

struct Capture {
  std::string project;
  std::filesystem::path directory;  // of the project
  Redaction secrets;
  std::map<std::string, std::uint64_t> function_versions;
  std::shared_ptr<installation::Telemetry> telemetry;
  std::shared_ptr<LastFailure> last_failure;
};

// Logs known failures and what edge functions print, without secrets; all other output is
// dropped. Returns at the end of the output.
Task<> capture_runtime_stderr(Fd output, Capture capture);

}  // namespace kivo::supervision
