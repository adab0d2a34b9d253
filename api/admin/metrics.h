// The application's health and traffic, for monitoring programs on this machine.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "api/operations/operations.h"
#include "api/studio/bundle.h"
#include "common/async/lock.h"
#include "common/http/server.h"
#include "common/mutex.h"
#include "core/projects/manager.h"
#include "core/supervision/processes.h"

namespace kivo::admin {

struct MetricsSettings {
  bool enabled = false;
  std::uint16_t port = 54331;
};
BOOST_DESCRIBE_STRUCT(MetricsSettings, (), (enabled, port))

// Serves /metrics on a port of its own, while that is switched on.
class Metrics {
 public:
  Metrics(Loops& loops, std::shared_ptr<projects::Manager> manager,
          std::shared_ptr<operations::Operations> operations, std::shared_ptr<const studio::Bundle> bundle);
  ~Metrics();

  // Begins with the settings that were kept last. What hinders it is told by status().
  Task<> start();

  // Serves if that failed and is still wanted. False as long as another program has the port.
  Task<bool> retry();

  // Keeps the settings and follows them. After a failure everything is as before.
  Task<> apply(MetricsSettings settings);

  struct Status {
    MetricsSettings settings;
    std::optional<std::string> error;  // why it didn't start with the application
  };
  Task<Status> status();

  Task<> stop();

  // The whole snapshot in OpenMetrics text. Reads the stores: call it on the blocking pool.
  std::string render() const;

 private:
  struct Listener;
  Task<> follow(MetricsSettings settings, bool keep);  // by who has the lock

  Loops& loops_;
  std::shared_ptr<projects::Manager> manager_;
  std::shared_ptr<operations::Operations> operations_;
  std::shared_ptr<const studio::Bundle> bundle_;  // none where the Studio isn't installed

  ReadWriteLock lock_;    // over all that follows
  bool stopped_ = false;  // for good
  Status status_;
  std::unique_ptr<Listener> listener_;

  struct Samples {
    Mutex mutex;
    std::map<std::string, supervision::Usage> usage GUARDED_BY(mutex);
  };
  std::shared_ptr<Samples> samples_ = std::make_shared<Samples>();
};

}  // namespace kivo::admin
