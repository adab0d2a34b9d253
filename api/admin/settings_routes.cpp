/*
 * Shows and changes the settings for launching at login and for metrics, and reports on the
 * Studio's bundle. Each answer about settings is read afresh from where they take effect, so after
 * a change the page sees what now holds and not what it sent. The parts that may be absent,
 * launching at login and the Studio, are checked before use.
 */
#include "api/admin/answers.h"
#include "api/admin/app.h"
#include "common/async/blocking.h"
#include "common/failures.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;

Task<Json> settings(App& app) {
  bool at_login = false;
  // Called without a value it tells the present state; set_launch_at_login() calls the same
  // function with one to change it.
  if (app.launch_at_login) at_login = co_await blocking([&] { return app.launch_at_login({}); });
  const Metrics::Status status = co_await app.metrics.status();
  Json metrics = record::to_json(status.settings);
  metrics["managedByConfig"] = false;
  metrics["error"] = status.error ? Json(*status.error) : Json();
  co_return Json{{"launchAtLogin", at_login}, {"metrics", metrics}};
}

Task<> set_launch_at_login(App& app, Json value) {
  if (!app.launch_at_login) throw Error("Boot startup is managed by the Linux service");
  if (!value.is_boolean()) throw Error("launchAtLogin must be a boolean");
  co_await blocking([&] { return app.launch_at_login(value.get<bool>()); });
}

Task<> set_metrics(App& app, Json value) {
  // settings() adds these two names, which MetricsSettings doesn't have. They are taken out so
  // that a page can send back the object it was given.
  if (value.is_object())  // settings may come back as they were shown
    for (const char* shown : {"managedByConfig", "error"}) value.erase(shown);
  const auto settings = within(sentence_of("metrics_settings") + " enabled (boolean) and port (1–65535)",
                               [&] { return record::from_json<MetricsSettings>(value); });
  co_await app.metrics.apply(settings);
}

Task<Response> show_settings(App& app, Request&) { co_return answer(co_await settings(app)); }

Task<Response> change_settings(App& app, Request& request) {
  const Json body = co_await read_json(request);
  // All names are checked before anything is applied, so a misspelt one changes nothing. After
  // that the settings are applied in turn: if metrics fail, a new launchAtLogin stays.
  for (const auto& [name, value] : body.items())
    if (body.is_object() && name != "launchAtLogin" && name != "metrics")
      throw Error("Unknown setting: " + name);
  if (body.contains("launchAtLogin")) co_await set_launch_at_login(app, body["launchAtLogin"]);
  if (body.contains("metrics")) co_await set_metrics(app, body["metrics"]);
  co_return answer(co_await settings(app));
}

Task<Response> show_studio(App& app, Request&) {
  // Null stands for a Studio that isn't installed, as opposed to the state "failed", where a
  // bundle is set but has no usable assets.
  if (!app.bundle) co_return answer(nullptr);
  const bool ready = app.bundle->assets() != nullptr;
  co_return answer(
      {{"state", ready ? "ready" : "failed"},
       {"backend", "native"},
       {"restarts", 0},
       {"failures", app.bundle->failures()},
       {"lastError", ready ? Json()
                           : "Static Studio assets are missing, corrupt or incompatible; reinstall or "
                             "rebuild the administration bundle, then retry"}});
}

Task<Response> retry_studio(App& app, Request&) {
  if (!app.bundle) throw ApiError(404, "Studio is not installed");
  co_await app.bundle->retry();
  co_return answer(Json::object());
}

}  // namespace

void add_settings_routes(http::Router& router, App& app) {
  using namespace std::placeholders;
  router.on("GET", "/api/admin/v1/settings", api(std::bind(show_settings, std::ref(app), _1)))
      .on("PATCH", "/api/admin/v1/settings", api(std::bind(change_settings, std::ref(app), _1)))
      .on("GET", "/api/admin/v1/studio", api(std::bind(show_studio, std::ref(app), _1)))
      .on("POST", "/api/admin/v1/studio/retry", api(std::bind(retry_studio, std::ref(app), _1)));
}

}  // namespace kivo::admin
