#include "runtime/run/environments.h"

#include <unistd.h>

#include <algorithm>
#include <boost/url/parse.hpp>
#include <boost/url/url_view.hpp>
#include <cstdlib>
#include <string_view>

#include "common/crypto.h"
#include "common/error.h"
#include "common/numbers.h"
#include "common/process.h"
#include "common/text.h"
#include "runtime/host/lookup.h"
#include "runtime/postgres/urls.h"
#include "runtime/services/say.h"

namespace kivo::run {
namespace {

namespace fs = std::filesystem;
using services::Environment;
using services::say;

void set(Environment& environment, const std::string& name, std::string value) {
  std::erase_if(environment, [&](const auto& entry) { return entry.first == name; });
  environment.emplace_back(name, std::move(value));
}

// Takes over the variables of our own environment that begin with `prefix`, with `new_prefix` in its place.
void add_own(Environment& environment, std::string_view prefix, std::string_view new_prefix) {
  for (const auto& [name, value] : own_environment())
    if (name.size() > prefix.size() && name.starts_with(prefix) && is_utf8(name + value))
      set(environment, std::string(new_prefix) + name.substr(prefix.size()), value);
}

void add_certificates(Environment& environment, const Surroundings& run) {
  if (run.certificates)
    environment.emplace_back("SSL_CERT_FILE",
                             std::string(certificates_mount) + "/" + run.certificates->filename().string());
}

host::Address to_host(const http::Address& address) { return *host::Address::parse(address.text()); }

// A token of this project's own, by which programs tell their role.
std::string api_key(const std::string& role, const std::string& secret) {
  return crypto::web_token(secret, R"({"iss":"voveraze-demo","role":")" + role + R"(","exp":1983812996})");
}

// The name and port of "http://name:port".
std::pair<std::string, std::uint16_t> desktop_api(const std::optional<std::string>& url) {
  constexpr std::string_view scheme = "http://";
  if (!url) throw Error("missing Desktop public URL");
  if (!url->starts_with(scheme)) throw Error("invalid Desktop loopback URL");
  const size_t colon = url->find(':', scheme.size());
  if (colon == url->npos) throw Error("missing Desktop API port");
  const auto port = read_number<std::uint16_t>(url->substr(colon + 1));
  if (!port) throw Error("invalid Desktop API port");
  return {url->substr(scheme.size(), colon - scheme.size()), *port};
}

// "registry.test:4873", wherever that lies.
compute::Outbound way_to(const std::string& place) {
  const size_t colon = place.rfind(':');
  const std::uint16_t port =
      colon == place.npos ? 0 : read_number<std::uint16_t>(place.substr(colon + 1)).value_or(0);
  if (port == 0) throw Error("invalid function outbound list");
  const std::string name = place.substr(0, colon);
  const auto found = host::look_up(name, AF_UNSPEC).addresses;
  if (found.empty()) throw Error("functions can't reach " + name + ": it has no address");
  return {name, port, found.front().with_port(port)};
}

void add_desktop_storage(Environment& environment, const DesktopSettings& settings) {
  for (const auto& [name, value] : settings.storage_env) set(environment, name, value);
  set(environment, "S3_ALLOW_FORWARDED_HEADER", "true");
  set(environment, "REGION", "local");
  if (settings.s3_secret.value_or("").empty()) return set(environment, "S3_PROTOCOL_ENABLED", "false");
  set(environment, "S3_PROTOCOL_ACCESS_KEY_ID", "kivo-desktop-client");
  set(environment, "S3_PROTOCOL_ACCESS_KEY_SECRET", *settings.s3_secret);
}

}  // namespace

std::optional<fs::path> find_certificates() {
  const char* chosen = std::getenv("SSL_CERT_FILE");
  std::vector<fs::path> places = {"/etc/ssl/cert.pem", "/etc/ssl/certs/ca-certificates.crt",
                                  "/etc/pki/tls/certs/ca-bundle.crt"};
  if (chosen) places = {chosen};
  std::error_code error;
  for (const fs::path& place : places) {
    const fs::path bundle = fs::canonical(place, error);
    if (error) continue;
    if (fs::is_regular_file(bundle) && is_utf8(bundle.string())) return bundle;
    break;
  }
  say("no CA bundle found (set SSL_CERT_FILE); guests have no TLS roots");
  return std::nullopt;
}

Environment postgrest_environment(const Surroundings& run) {
  Environment environment = {
      {"PGRST_DB_URI", run.urls.postgrest},
      {"PGRST_DB_SCHEMAS", "public"},
      {"PGRST_DB_ANON_ROLE", "anon"},
      {"PGRST_JWT_SECRET", run.jwt_secret},
  };
  add_certificates(environment, run);
  return environment;
}

Environment auth_environment(const Surroundings& run) {
  Environment environment;
  add_own(environment, "AUTHD_", "AUTHD_");
  set(environment, "AUTHD_DB_DATABASE_URL", run.urls.auth);
  set(environment, "AUTHD_JWT_SECRET", run.jwt_secret);
  set(environment, "AUTHD_SITE_URL", run.site_url);
  set(environment, "API_EXTERNAL_URL", run.auth_url);
  if (run.desktop)
    for (const auto& [name, value] : run.desktop->auth_env) set(environment, name, value);
  add_certificates(environment, run);
  return environment;
}

// Our own service reads some of these. One that takes its place needs them all.
Environment storage_environment(const Surroundings& run, std::uint16_t port, std::uint16_t admin_port) {
  Environment environment = {
      {"LOG_LEVEL", "info"},
      {"MULTI_TENANT", "false"},
      {"DATABASE_URL", run.urls.storage},
      {"AUTH_JWT_SECRET", run.jwt_secret},
      {"PGRST_JWT_SECRET", run.jwt_secret},
      {"AUTH_JWT_ALGORITHM", "HS256"},
      {"STORAGE_BACKEND", "file"},
      {"STORAGE_FILE_BACKEND_PATH", "/data"},
      {"STORAGE_FILE_ETAG_ALGORITHM", "md5"},
      {"FILE_STORAGE_METADATA", "sidecar"},
      {"SERVER_HOST", "127.0.0.1"},
      {"SERVER_PORT", std::to_string(port)},
      {"SERVER_ADMIN_PORT", std::to_string(admin_port)},
      {"DB_ALLOW_MIGRATION_REFRESH", "true"},
      {"PG_QUEUE_ENABLE", "false"},
      {"RATE_LIMITER_ENABLED", "false"},
      {"IMAGE_TRANSFORMATION_ENABLED", "false"},
      {"EXPOSE_DOCS", "false"},
      {"PROMETHEUS_METRICS_ENABLED", "false"},
      {"OTEL_METRICS_ENABLED", "false"},
      {"TUS_URL_PATH", "/storage/v1/upload/resumable"},
      {"S3_PROTOCOL_PREFIX", "/storage/v1"},
      {"REVID_GC_HEAP_LIMIT", "64"},
      {"DATABASE_FREE_POOL_AFTER_INACTIVITY", "10000"},
  };
  add_own(environment, "STORAGE_GUEST_", "");
  if (run.desktop) add_desktop_storage(environment, *run.desktop);
  return environment;
}

AppSurroundings app_surroundings(const Surroundings& run) {
  // What apps call this machine. They listen on port 8080 themselves, so there it has another one.
  const std::string machine = "host.internal";
  const std::uint16_t port = run.proxy.port == compute::app_port ? 54321 : run.proxy.port;
  AppSurroundings app;
  app.ways = {{machine, port, to_host(run.proxy)}};
  std::string url = "http://" + machine + ":" + std::to_string(port);
  if (run.desktop) {
    const auto [name, api] = desktop_api(run.desktop->function_api_url);
    url = *run.desktop->function_api_url;
    const auto any = host::Address::parse("0.0.0.0:0");
    const auto client = host::Address::parse_host(run.desktop->function_client.value_or(""));
    app.ways = {{name, api, host::Address::loopback(api), client.value_or(host::Address())},
                {compute::any_public, 443, *any},
                {compute::any_public, 80, *any}};
    for (const std::string& place : run.desktop->function_outbound) app.ways.push_back(way_to(place));
  }
  app.environment = {{"VOVERAZE_URL", url},
                     {"VOVERAZE_ANON_KEY", api_key("anon", run.jwt_secret)},
                     {"VOVERAZE_SERVICE_ROLE_KEY", api_key("service_role", run.jwt_secret)}};
  if (run.database) {
    app.ways.push_back({machine, 5432, to_host(*run.database)});
    app.environment.emplace_back(
        "VOVERAZE_DB_URL", postgres::role_database_url("postgres", run.database_password, 5432, machine));
  }
  return app;
}

Environment realtime_environment(const Surroundings& run) {
  auto url = boost::urls::parse_uri(run.urls.realtime);
  if (!url || (url->scheme() != "postgres" && url->scheme() != "postgresql") || url->encoded_user().empty() ||
      !url->has_password() || url->encoded_host().empty())
    throw Error("Zazeduvo's database URL must be postgres://USER:PASSWORD@HOST:PORT/NAME");
  const std::string name = url->path().empty() ? "" : url->path().substr(1);
  return {
      {"DB_HOST", url->host_address()},
      {"DB_PORT", url->has_port() ? std::string(url->port()) : "5432"},
      {"DB_USER", url->user()},
      {"DB_PASSWORD", url->password()},
      {"DB_NAME", name.empty() ? "postgres" : name},
      {"API_JWT_SECRET", run.jwt_secret},
      {"PORT", "4000"},
      {"SEED_SELF_HOST", "true"},
      {"SELF_HOST_TENANT_NAME", "realtime-dev"},
  };
}

}  // namespace kivo::run
