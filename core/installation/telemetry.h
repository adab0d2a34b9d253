// What the application counts while it runs. Any thread may count; nothing is kept
// between runs.
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "common/mutex.h"
#include "core/installation/logs.h"

namespace kivo::installation {

// A family of metrics as a monitoring program reads it.
struct MetricFamily {
  struct Sample {
    std::string suffix;  // "_total", "_bucket", ...
    std::vector<std::pair<std::string, std::string>> labels;
    double value = 0;
    bool whole = true;  // written as an integer
  };
  std::string name, type, help;
  std::vector<Sample> samples;
};

class Telemetry {
 public:
  Telemetry() = default;

  // Whose traffic a request path belongs to: "auth", "rest", "storage", "realtime", "functions" or "other".
  static std::string_view service(std::string_view path);

  // One response. `service` is one of those above, or "mcp"; `seconds` passed until its head was ready.
  void request(std::string_view service, int status, double seconds);

  // An attempt at "start", "stop" or "wake_recovery" of a project.
  void lifecycle(std::string_view action, bool success);

  // A runtime ended that nobody had asked to.
  void unexpected_exit() { ++unexpected_exits_; }

  // Those above, as they stand now. Series that never counted anything are left out.
  std::vector<MetricFamily> families() const;

  double uptime_seconds() const;

  Logs& logs() { return logs_; }

 private:
  static constexpr std::array<std::string_view, 7> services = {"other",    "auth",      "rest", "storage",
                                                               "realtime", "functions", "mcp"};
  static constexpr std::array<std::string_view, 5> statuses = {"1xx", "2xx", "3xx", "4xx", "5xx"};
  static constexpr std::array<std::string_view, 3> actions = {"start", "stop", "wake_recovery"};
  static constexpr std::array<double, 8> bounds = {0.005, 0.025, 0.1, 0.5, 1, 5, 30, 60};

  struct Durations {
    mutable Mutex mutex;
    double sum GUARDED_BY(mutex) = 0;
    std::array<std::uint64_t, bounds.size() + 1> buckets
        GUARDED_BY(mutex) = {};  // the last is for all that took longer
  };
  using Counter = std::atomic<std::uint64_t>;

  MetricFamily request_family() const;
  MetricFamily duration_family() const;
  MetricFamily lifecycle_family() const;

  Logs logs_;
  std::array<std::array<Counter, statuses.size()>, services.size()> requests_ = {};
  std::array<Durations, services.size()> durations_;
  std::array<std::array<Counter, 2>, actions.size()> lifecycles_ = {};  // errors, successes
  Counter unexpected_exits_ = 0;
  std::chrono::steady_clock::time_point started_ = std::chrono::steady_clock::now();
};

}  // namespace kivo::installation
