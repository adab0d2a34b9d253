#include "api/admin/metrics.h"

#include <unistd.h>

#include <cerrno>

#include "api/admin/metrics_text.h"
#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/failures.h"
#include "common/print.h"
#include "common/version.h"

namespace kivo::admin {
namespace {

using installation::MetricFamily;
using namespace std::chrono_literals;

constexpr const char* setting = "metrics";

MetricFamily gauge(std::string name, std::string help, double value, bool whole = true) {
  return {std::move(name), "gauge", std::move(help), {{"", {}, value, whole}}};
}

MetricFamily counter(std::string name, std::string help, double value) {
  return {std::move(name), "counter", std::move(help), {{"_total", {}, value}}};
}

// One series for each of the names, whether it counts something or not.
template <class Value>
MetricFamily labelled(std::string name, std::string help, const char* label,
                      std::initializer_list<const char*> values, Value value, bool whole = true) {
  MetricFamily family = {std::move(name), "gauge", std::move(help), {}};
  for (const char* text : values) family.samples.push_back({"", {{label, text}}, double(value(text)), whole});
  return family;
}

http::Handler handler(const Metrics& metrics, std::uint16_t port) {
  return [&metrics, port](http::Request& request) -> Task<http::Response> {
    const http::Headers& headers = request.headers;
    if (headers.count("origin")) co_return http::reply(403);
    const std::string_view host = headers.get("host");
    if (headers.count("host") != 1 ||
        (host != http::authority("127.0.0.1", port) && host != http::authority("localhost", port)))
      co_return http::reply(421);
    try {
      http::Response response = http::reply(200, co_await blocking([&] { return metrics.render(); }),
                                            "application/openmetrics-text; version=1.0.0; charset=utf-8");
      response.headers.set("cache-control", "no-store");
      co_return response;
    } catch (const std::exception&) {
      co_return http::reply(503, "Metrics snapshot unavailable");
    }
  };
}

}  // namespace

struct Metrics::Listener {
  Listener(Loops& loops, http::Handler handler) : server(loops, std::move(handler), {.http2 = true}) {}

  http::Server server;
  Tasks sampler;
};

Metrics::Metrics(Loops& loops, std::shared_ptr<projects::Manager> manager,
                 std::shared_ptr<operations::Operations> operations,
                 std::shared_ptr<const studio::Bundle> bundle)
    : loops_(loops),
      manager_(std::move(manager)),
      operations_(std::move(operations)),
      bundle_(std::move(bundle)) {}

Metrics::~Metrics() = default;

Task<> Metrics::start() {
  const auto kept = manager_->installation()->registry.setting(setting);
  try {
    if (kept) status_.settings = record::from_text<MetricsSettings>(*kept);
  } catch (const Error& error) {
    print_line("Metrics are off, since their settings can't be read: " + std::string(error.what()));
  }
  if (!co_await retry())
    print_line("Another program is using port " + std::to_string(status_.settings.port) +
               ", so metrics can't be read until it's free");
}

Task<bool> Metrics::retry() {
  const auto guard = co_await lock_.write();
  if (stopped_ || listener_ || !status_.settings.enabled) co_return true;
  const auto failure = co_await outcome(follow(status_.settings, false));
  if (failure) status_.error = failure->message();
  co_return !failure || failure->number() != EADDRINUSE;
}

Task<> Metrics::apply(MetricsSettings settings) {
  const auto guard = co_await lock_.write();
  co_await follow(settings, true);
}

Task<> Metrics::follow(MetricsSettings settings, bool keep) {
  if (settings.port == 0) throw Error("Metrics port must be between 1 and 65535");
  if (stopped_) throw named_error("shutting_down");
  const bool runs_already = listener_ && status_.settings.port == settings.port;
  std::optional<http::Listener> socket;
  if (settings.enabled && !runs_already)
    within(sentence_of("metrics_port_in_use"), [&] {
      socket.emplace(http::Address{"127.0.0.1", settings.port});
    });
  if (keep) co_await manager_->installation()->registry.set_setting(setting, record::to_text(settings));

  std::unique_ptr<Listener> before;
  if (!settings.enabled || socket) before = std::move(listener_);
  if (socket) {
    http::Router router;
    router.on("GET", "/metrics", handler(*this, settings.port));
    listener_ = std::make_unique<Listener>(loops_, router);
    listener_->server.serve(std::move(*socket));
    listener_->sampler.start(
        loops_.next(), "resource sampler",
        [](std::shared_ptr<projects::Manager> manager, std::shared_ptr<Samples> samples) -> Task<> {
          for (supervision::ProcessSampler sampler;; co_await sleep_for(5s)) {
            std::map<int, std::string> tracked = {{::getpid(), "manager"}};
            for (const auto& [project, id] : manager->runtimes().process_ids()) tracked[id] = "runtime";
            auto usage = co_await blocking([&] { return sampler.sample(tracked); });
            Lock lock(samples->mutex);
            samples->usage = std::move(usage);
          }
        }(manager_, samples_));
  }
  status_ = {settings, {}};
  if (before) {
    co_await before->server.stop(0s);
    co_await before->sampler.stop();
  }
}

Task<Metrics::Status> Metrics::status() {
  const auto guard = co_await lock_.read();
  co_return status_;
}

Task<> Metrics::stop() {
  auto guard = co_await lock_.write();
  stopped_ = true;
  if (!listener_) co_return;
  co_await listener_->server.stop(0s);
  co_await listener_->sampler.stop();
  listener_.reset();
}

std::string Metrics::render() const {
  const installation::Telemetry& telemetry = *manager_->installation()->telemetry;
  std::map<std::string, std::uint64_t> projects, operations = operations_->counts();
  for (const std::string& state : manager_->project_states()) ++projects[state];
  std::map<std::string, supervision::Usage> usage;
  {
    Lock lock(samples_->mutex);
    usage = samples_->usage;
  }

  const std::string_view studio = !bundle_ ? "disabled" : bundle_->assets() ? "ready" : "failed";

  std::vector<MetricFamily> families = telemetry.families();
  auto add = [&](MetricFamily family) { families.push_back(std::move(family)); };
  add(gauge("kivo_desktop_up", "Manager is available", 1));
  add(gauge("kivo_desktop_uptime_seconds", "Manager process lifetime", telemetry.uptime_seconds(), false));
  add({"kivo_desktop_build_info",
       "gauge",
       "Application version",
       {{"", {{"version", std::string(version)}}, 1}}});
  add(labelled("kivo_desktop_projects", "Projects by current state", "state",
               {"creating", "starting", "running", "stopping", "stopped", "updating", "deleting", "error",
                "restoring"},
               [&](const char* state) { return projects[state]; }));
  add(labelled("kivo_desktop_operations", "Retained operation records by current status", "state",
               {"pending", "running", "complete", "failed", "interrupted"},
               [&](const char* status) { return operations[status]; }));
  add(labelled("kivo_desktop_studio_state", "Static administration asset readiness", "state",
               {"disabled", "dormant", "starting", "ready", "recovering", "failed", "stopping", "stopped"},
               [&](const char* state) { return state == studio; }));
  add(counter("kivo_desktop_studio_restarts", "Administration restarts (zero for native assets)", 0));
  add(counter("kivo_desktop_studio_failures", "Administration asset validation failures",
              bundle_ ? bundle_->failures() : 0));
  add(gauge("kivo_desktop_process_sample_ready", "Whether a resource sample is available", !usage.empty()));
  const auto components = {"manager", "runtime"};
  add(labelled("kivo_desktop_process_resident_memory_bytes",
               "Summed process RSS; shared pages may be counted more than once", "component", components,
               [&](const char* component) { return usage[component].memory; }));
  add(labelled(
      "kivo_desktop_process_cpu_ratio", "CPU cores used over the last sample interval", "component",
      components, [&](const char* component) { return usage[component].cpu; }, false));
  add(labelled("kivo_desktop_processes", "Observed processes by component", "component", components,
               [&](const char* component) { return usage[component].processes; }));
  return open_metrics(families);
}

}  // namespace kivo::admin
