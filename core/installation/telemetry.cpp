/*
 * Counts gateway responses, lifecycle attempts and unexpected exits in memory and turns them into
 * metric families on demand. Names of services and actions become indices into fixed arrays, so an
 * unknown name is dropped and adds no series. Plain counts are atomics, while a sum and its
 * buckets change together under the mutex of their service. Families are read one after another,
 * so a response that arrives meanwhile may show in only one of them.
 */
#include "core/installation/telemetry.h"

#include <algorithm>
#include <iterator>

namespace kivo::installation {
namespace {

template <class Names>
size_t index_of(const Names& names, std::string_view name) {
  return std::find(names.begin(), names.end(), name) - names.begin();
}

// Written out because a double would print 1.0 as 1. Each text stands at the index of its bound in
// the header, with +Inf for the bucket after the last bound, so both lists must change together.
constexpr const char* bound_texts[] = {"0.005", "0.025", "0.1", "0.5", "1.0", "5.0", "30.0", "60.0", "+Inf"};

}  // namespace

// A prefix matches only with its closing slash and in lower case: "/rest/v1/rows" is "rest", while
// "/rest/v1" is "other".
std::string_view Telemetry::service(std::string_view path) {
  constexpr std::pair<std::string_view, std::string_view> prefixes[] = {{"/auth/v1/", "auth"},
                                                                        {"/rest/v1/", "rest"},
                                                                        {"/storage/v1/", "storage"},
                                                                        {"/functions/v1/", "functions"},
                                                                        {"/realtime/", "realtime"}};
  for (auto [prefix, service] : prefixes)
    if (path.starts_with(prefix)) return service;
  return "other";
}

void Telemetry::request(std::string_view service, int status, double seconds) {
  const size_t which = index_of(services, service), kind = status / 100;
  if (which == services.size()) return;
  // Status 204 gives kind 2 and index 1, "2xx". Whatever lies outside 100 to 499 goes to the last
  // index, so 99 counts as "5xx" too.
  ++requests_[which][kind >= 1 && kind <= 4 ? kind - 1 : 4];

  Durations& durations = durations_[which];
  // The first bound that isn't below the time, as a bucket includes its bound: 0.005 goes to
  // bucket 0, 0.006 to 1, and 61 to 8, past the last bound.
  const size_t bucket = std::lower_bound(bounds.begin(), bounds.end(), seconds) - bounds.begin();
  Lock lock(durations.mutex);
  durations.sum += seconds;
  ++durations.buckets[bucket];
}

void Telemetry::lifecycle(std::string_view action, bool success) {
  if (const size_t which = index_of(actions, action); which < actions.size()) ++lifecycles_[which][success];
}

MetricFamily Telemetry::request_family() const {
  MetricFamily family = {"kivo_desktop_gateway_requests",
                         "counter",
                         "Gateway responses by fixed service category and HTTP status class",
                         {}};
  for (size_t service = 0; service < services.size(); ++service)
    for (size_t status = 0; status < statuses.size(); ++status)
      if (const std::uint64_t count = requests_[service][status])
        family.samples.push_back(
            {"_total",
             {{"service", std::string(services[service])}, {"status", std::string(statuses[status])}},
             double(count)});
  return family;
}

MetricFamily Telemetry::duration_family() const {
  MetricFamily family = {"kivo_desktop_gateway_response_header_duration_seconds",
                         "histogram",
                         "Time until gateway response headers; excludes streamed body and WebSocket lifetime",
                         {}};
  for (size_t service = 0; service < services.size(); ++service) {
    static_assert(std::size(bound_texts) == std::tuple_size_v<decltype(Durations::buckets)>);
    const Durations& durations = durations_[service];
    const std::pair<std::string, std::string> label = {"service", std::string(services[service])};
    // Held for the whole series, so that sum, count and buckets describe the same responses.
    Lock lock(durations.mutex);
    std::uint64_t count = 0;
    for (std::uint64_t bucket : durations.buckets) count += bucket;
    if (!count) continue;
    family.samples.push_back({"_sum", {label}, durations.sum, false});
    family.samples.push_back({"_count", {label}, double(count)});
    // Stored apart, the buckets are told cumulatively: with one response in the first and one in
    // the last, the bounds up to 60.0 show 1 and +Inf shows 2, the same as _count.
    count = 0;
    for (size_t bucket = 0; bucket < durations.buckets.size(); ++bucket) {
      count += durations.buckets[bucket];
      family.samples.push_back({"_bucket", {{"le", bound_texts[bucket]}, label}, double(count)});
    }
  }
  return family;
}

MetricFamily Telemetry::lifecycle_family() const {
  MetricFamily family = {"kivo_desktop_project_lifecycle",
                         "counter",
                         "Runtime lifecycle attempts, including settings and restore verification",
                         {}};
  for (size_t action = 0; action < actions.size(); ++action)
    for (bool success : {true, false})
      if (const std::uint64_t count = lifecycles_[action][success])
        family.samples.push_back(
            {"_total",
             {{"action", std::string(actions[action])}, {"outcome", success ? "success" : "error"}},
             double(count)});
  return family;
}

// The test picks families by index, so their order matters. One without samples still appears, and
// the exits are told even at zero.
std::vector<MetricFamily> Telemetry::families() const {
  return {request_family(),
          duration_family(),
          lifecycle_family(),
          {"kivo_desktop_runtime_unexpected_exits",
           "counter",
           "Unexpected project runtime exits",
           {{"_total", {}, double(unexpected_exits_)}}}};
}

double Telemetry::uptime_seconds() const {
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - started_).count();
}

}  // namespace kivo::installation
