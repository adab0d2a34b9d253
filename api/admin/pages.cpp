// Every path that has no route of its own: the administration's pages, the Studio's, and what those ask for
// of a platform that isn't here.
#include <algorithm>
#include <ctime>
#include <map>

#include "api/admin/studio.h"
#include "common/async/blocking.h"
#include "common/clock.h"
#include "common/http/files.h"
#include "common/http/url.h"
#include "common/text.h"
#include "common/utf8.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;

// ------------------------------------------------------------------------- The administration's own pages

bool is_administration(std::string_view path) {
  constexpr std::string_view paths[] = {"/", "/sign-in", "/projects", "/recovery", "/favicon.svg"};
  return path.starts_with("/manage-assets/") ||
         std::find(std::begin(paths), std::end(paths), path) != std::end(paths);
}

Task<Response> administration(const App& app, const Request& request) {
  if (request.path() == "/favicon.svg" || request.path().starts_with("/manage-assets/")) {
    Response file = co_await http::serve_file(request, app.assets, request.path());
    if (file.status != 404) co_return file;
  }
  co_return co_await http::serve_file(request, app.assets, "/index.html");
}

// -------------------------------------------------------------------------------------- The Studio's pages

constexpr const char* unavailable =
    "<!doctype html><html lang=\"en\"><meta charset=\"utf-8\"><meta name=\"viewport\" "
    "content=\"width=device-width\"><title>Administration unavailable</title><h1>Administration "
    "unavailable</h1>"
    "<p>Studio assets are missing, corrupt or incompatible. Your projects continue running.</p>"
    "<p><a href=\"/recovery\">Open recovery</a></p></html>";

Task<Response> studio_page(const studio::Assets& assets, const Request& request) {
  if (request.method != "GET" && request.method != "HEAD") co_return http::reply(405);
  const std::string_view path = request.path().substr(1);
  const auto decoded = percent_decode(path);
  if (!decoded || !is_utf8(*decoded)) co_return http::reply(400);
  const std::string raw = lower_case(path);
  const bool hides_slash = raw.find("%2f") != raw.npos || raw.find("%5c") != raw.npos;
  const auto file = hides_slash ? std::nullopt : assets.file_for(*decoded);
  if (!file) co_return http::reply(404);
  co_return co_await http::serve_file(request, assets.directory,
                                      *file == *decoded ? path : std::string_view(*file));
}

// ------------------------------------------------------------------- What its pages ask of the platform

std::string time_now() {
  const std::time_t seconds = std::time_t(unix_seconds());
  std::tm parts = {};
  char text[32];
  std::strftime(text, sizeof text, "%FT%T+00:00", ::gmtime_r(&seconds, &parts));
  return text;
}

constexpr std::string_view integrations = "/api/platform/integrations/";

ApiError unsupported(const Request& request) {
  if (request.path().starts_with("/api/platform/") && !request.path().starts_with(integrations))
    return no_platform_endpoint(request);
  return {501, "This endpoint is not supported by the local runtime"};
}

Task<Json> platform_answer(const App& app, const studio::Assets& assets, const Request& request) {
  const std::string path(request.path());
  const std::map<std::string, Json> answers = {
      {"/api/get-s3-keys", Json::object()},
      {"/api/get-utc-time", {{"utcTime", time_now()}}},
      {"/api/get-ip-address", {{"ipAddress", "Unknown"}}},
      {"/api/cli-release-version", Json::object()},
      {"/api/get-deployment-commit", {{"commitSha", assets.version}, {"commitTime", "unknown"}}},
      {"/api/platform/deployment-mode", {{"is_cli_mode", false}}},
      {"/api/platform/integrations/github/connections", {{"connections", Json::array()}}},
      {"/api/platform/integrations/github/authorization", nullptr}};
  if (const auto known = answers.find(path); known != answers.end()) co_return known->second;

  if (path.starts_with(integrations)) {
    const auto organizations = app.manager->installation()->registry.organizations();
    for (const auto& organization : organizations)
      if (path.substr(integrations.size()) == organization.slug) co_return Json::array();
  }
  throw unsupported(request);
}

Task<Response> serve(const App& app, Request& request) {
  const std::string path(request.path());
  if (path.starts_with("/api/admin/")) throw ApiError(404, "Unknown administration endpoint");
  for (const std::string_view prefix : {"/api/ai/", "/api/mcp", "/api/edge-functions/"})
    if (path.starts_with(prefix))
      throw ApiError(501, "This Studio feature is not supported by the local runtime");
  if (is_administration(path)) co_return co_await administration(app, request);

  if (!app.bundle) throw ApiError(503, "Studio assets are not installed");
  const auto assets = app.bundle->assets();
  const bool is_api = path.starts_with("/api/") || path.starts_with("/_serverFn/");
  if (!assets && path.starts_with("/api/"))
    throw ApiError(503, "Studio assets are missing, corrupt or incompatible");
  if (!assets) co_return http::reply(503, unavailable, "text/html; charset=utf-8");
  if (!is_api) co_return co_await studio_page(*assets, request);
  if (request.method != "GET") throw unsupported(request);
  co_return answer(co_await platform_answer(app, *assets, request));
}

}  // namespace

http::Handler pages(App& app) { return api(std::bind(serve, std::ref(app), std::placeholders::_1)); }

}  // namespace kivo::admin
