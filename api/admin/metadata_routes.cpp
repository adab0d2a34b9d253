// How a project is reached, in the shapes that the Studio's pages know. None of the answers holds a secret:
// where a page expects one it gets a word in its place, and this server adds the real one to what it passes
// on.
#include "api/admin/platform.h"
#include "api/admin/studio.h"
#include "common/async/blocking.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;

constexpr const char *no_secret = "kivo-desktop-session", *epoch = "1970-01-01T00:00:00.000Z";

struct Known {
  std::string id, name;
  std::string protocol;
  std::string gateway;  // "127.0.0.1:54330/api/admin/v1/projects/ID/gateway"
  std::uint16_t sql_port = 0;
  std::string anon_key;
  Json project;
};
using Describe = Json (*)(const Known&);

Json app_settings(const Known& known) {
  return {{"db_schema", "public"},
          {"endpoint", known.gateway},
          {"storage_endpoint", known.gateway},
          {"protocol", known.protocol},
          {"realtime_enabled", true}};
}

Json hidden_keys() {
  return {{{"api_key_encrypted", "-"}, {"name", "service_role key"}, {"tags", "service_role"}},
          {{"api_key_encrypted", "-"}, {"name", "anon key"}, {"tags", "anon"}}};
}

Json database_place(const Known& known) {
  return {{"db_host", "127.0.0.1"},
          {"db_name", "postgres"},
          {"db_port", known.sql_port},
          {"db_user", "postgres"}};
}

// ------------------------------------------------------------------------------- Without the project

Json temporary_key(const Known&) { return {{"api_key", no_secret}}; }

Json signing_key(const Known&) {
  return {{"id", "00000000-0000-0000-0000-000000000000"},
          {"algorithm", "HS256"},
          {"public_jwk", ""},
          {"status", "in_use"},
          {"created_at", epoch},
          {"updated_at", epoch}};
}

Json signing_keys(const Known& known) { return {{"keys", Json::array({signing_key(known)})}}; }

Json secrets_status(const Known&) { return {{"update_status", nullptr}}; }

// ------------------------------------------------------------------------------------------- With it

Json rest_settings(const Known&) {
  return {{"db_anon_role", "anon"}, {"db_extra_search_path", "public"},
          {"db_schema", "public"},  {"jwt_secret", ""},
          {"max_rows", 1000},       {"role_claim_key", ".role"}};
}

Json key(const std::string& name, const std::string& value) {
  return {{"name", name},
          {"api_key", value},
          {"id", name},
          {"type", "legacy"},
          {"hash", ""},
          {"prefix", ""},
          {"description", "Legacy " + name + " API key"}};
}

Json anon_key(const Known& known) { return key("anon", known.anon_key); }
Json service_key(const Known&) { return key("service_role", no_secret); }
Json keys(const Known& known) { return Json::array({anon_key(known), service_key(known)}); }

Json settings(const Known& known) {
  Json settings = {{"app_config", app_settings(known)},
                   {"cloud_provider", "localhost"},
                   {"db_dns_name", "-"},
                   {"db_ip_addr_config", "legacy"},
                   {"inserted_at", known.project["inserted_at"]},
                   {"status", known.project["status"]},
                   {"jwt_secret", ""},
                   {"name", known.name},
                   {"ref", known.id},
                   {"region", "local"},
                   {"service_api_keys",
                    {{{"api_key", known.anon_key}, {"name", "anon key"}, {"tags", "anon"}},
                     {{"api_key", no_secret}, {"name", "service_role key"}, {"tags", "service_role"}}}},
                   {"ssl_enforced", false}};
  settings.update(database_place(known));
  return settings;
}

Json databases(const Known& known) {
  Json database = {{"cloud_provider", "localhost"},
                   {"connectionString", ""},
                   {"connection_string_read_only", ""},
                   {"identifier", known.id},
                   {"inserted_at", known.project["inserted_at"]},
                   {"status", known.project["status"]},
                   {"region", "local"},
                   {"restUrl", known.protocol + "://" + known.gateway + "/rest/v1/"},
                   {"size", ""}};
  database.update(database_place(known));
  return Json::array({database});
}

Json project(const Known& known) {
  Json project = known.project;
  project["services"] = Json::array();
  return {{"project", project}};
}

Json project_api(const Known& known) {
  const Json api = {{"id", 1}, {"name", "Auto API"}};
  const Json service = {{"id", 1},
                        {"name", "Default API"},
                        {"app", api},
                        {"app_config", app_settings(known)},
                        {"service_api_keys", hidden_keys()}};
  Json project = known.project;
  project.update(database_place(known));
  project.update(
      {{"services", Json::array({service})}, {"api_key_voveraze_encrypted", ""}, {"db_ssl", false}});
  Json automatic = service;
  automatic.update({{"project", {{"ref", known.id}}},
                    {"protocol", known.protocol},
                    {"endpoint", known.gateway},
                    {"restUrl", known.protocol + "://" + known.gateway + "/rest/v1/"},
                    {"defaultApiKey", known.anon_key},
                    {"serviceApiKey", no_secret}});
  return {{"project", project}, {"autoApiService", automatic}};
}

const struct {
  const char* pattern;
  Describe describe;
  bool needs_project = true;
} answers[] = {
    {"/api/platform/projects/{ref}/api-keys/temporary", temporary_key, false},
    {"/api/v1/projects/{ref}/config/auth/signing-keys", signing_keys, false},
    {"/api/v1/projects/{ref}/config/auth/signing-keys/legacy", signing_key, false},
    {"/api/platform/projects/{ref}/config/secrets/update-status", secrets_status, false},
    {"/api/platform/projects/{ref}/config/postgrest", rest_settings},
    {"/api/v1/projects/{ref}/api-keys", keys},
    {"/api/v1/projects/{ref}/api-keys/anon", anon_key},
    {"/api/v1/projects/{ref}/api-keys/service_role", service_key},
    {"/api/platform/projects/{ref}/settings", settings},
    {"/api/platform/projects/{ref}/databases", databases},
    {"/api/platform/props/project/{ref}", project},
    {"/api/platform/props/project/{ref}/api", project_api},
};

Task<Response> serve(App& app, Request& request, Describe describe, bool needs_project) {
  if (request.method != (describe == temporary_key ? "POST" : "GET")) throw ApiError(405, "GET required");
  Known known = {.id = project_of(request)};
  const auto view = co_await blocking([&] { return app.manager->get(known.id); });
  if (needs_project) {
    const auto connections = co_await app.manager->internal_connections(known.id);
    known.name = view.name;
    known.protocol = app.origin.secure() ? "https" : "http";
    known.gateway = app.origin.host + "/api/admin/v1/projects/" + known.id + "/gateway";
    known.sql_port = connections.port;
    known.anon_key = connections.anon_key;
    known.project = co_await blocking(
        [&] { return platform::project(view, app.manager->installation()->registry.organizations()); });
  }
  co_return answer(describe(known));
}

}  // namespace

void add_metadata_routes(http::Router& router, App& app) {
  for (const auto& [pattern, describe, needs_project] : answers)
    router.on(
        "*", pattern,
        studio_api(app, std::bind(serve, std::ref(app), std::placeholders::_1, describe, needs_project)));
}

}  // namespace kivo::admin
