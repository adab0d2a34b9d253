#include "runtime/run/desktop.h"

#include <algorithm>
#include <boost/describe.hpp>
#include <boost/mp11/algorithm.hpp>
#include <filesystem>
#include <string_view>

#include "common/desktop_protocol.h"
#include "common/error.h"
#include "common/storage_settings.h"
#include "common/text.h"
#include "runtime/postgres/package.h"
#include "runtime/services/artifacts.h"
#include "runtime/services/child.h"
#include "runtime/services/say.h"

namespace kivo::run {
namespace {

using desktop::Configuration, desktop::Function;

// How the configuration calls a member. One that the application calls otherwise by now doesn't build.
template <class Record, class Value>
constexpr const char* name_of(Value Record::*member) {
  const char* name = nullptr;
  boost::mp11::mp_for_each<boost::describe::describe_members<Record, boost::describe::mod_public>>(
      [&](auto each) {
        if constexpr (std::is_same_v<decltype(each.pointer), Value Record::*const>)
          if (each.pointer == member) name = each.name;
      });
  return name;
}

std::string read_line(const Fd& input) {
  std::string line;
  try {
    line = services::read_through(input, '\n', desktop::largest_configuration + 1);
  } catch (const Error&) {
    throw Error("cannot read desktop configuration");
  }
  if (!is_utf8(line)) throw Error("cannot read desktop configuration");
  if (line.size() > desktop::largest_configuration || !line.ends_with('\n'))
    throw Error("invalid desktop configuration size");
  return line;
}

Json parse(const std::string& line) {
  try {
    return json::parse(line);
  } catch (const Error&) {
    throw Error("invalid desktop configuration");
  }
}

Json carried_services() {
  auto carried = [](const char* guest) { return services::find_artifact(guest) != nullptr; };
  return {{"auth", carried("auth.wasm")},
          {"postgres", postgres::bundled()},
          {"postgrest", carried("postgrest.wasm")},
          {"realtime", carried("realtime.wasm")},
          {"storage", carried("storage.wasm")}};
}

// A member's text; none if it is missing or of another type.
std::optional<std::string> text(const Json& object, auto member) {
  const Json::const_iterator found = object.find(name_of(member));
  if (found == object.end() || !found->is_string()) return std::nullopt;
  return found->get<std::string>();
}

std::string required(const Json& object, auto member, const char* failure) {
  std::optional<std::string> value = text(object, member);
  return value ? *value : throw Error(failure);
}

std::string credential(const Json& configuration, std::string Configuration::*member) {
  std::string value = required(configuration, member, "missing desktop credential");
  return value.empty() ? throw Error("missing desktop credential") : value;
}

bool is_auth_setting(std::string_view name) {
  static constexpr std::string_view names[] = {
      "AUTHD_URI_ALLOW_LIST",   "AUTHD_MAILER_AUTOCONFIRM", "AUTHD_SMTP_HOST",
      "AUTHD_SMTP_PORT",        "AUTHD_SMTP_USER",          "AUTHD_SMTP_PASS",
      "AUTHD_SMTP_ADMIN_EMAIL", "AUTHD_SMTP_SENDER_NAME",   "AUTHD_MAILER_SECURE_EMAIL_CHANGE_ENABLED"};
  return name.starts_with("AUTHD_EXTERNAL_") || std::count(std::begin(names), std::end(names), name);
}

services::Environment auth_settings(const Json& configuration) {
  services::Environment settings;
  auto members = configuration.find(name_of(&Configuration::auth_env));
  if (members == configuration.end() || !members->is_object()) throw Error("missing Auth configuration");
  for (const auto& [name, value] : members->items()) {
    if (!is_auth_setting(name)) throw Error("invalid Auth configuration key");
    if (!value.is_string()) throw Error("invalid Auth configuration value");
    settings.emplace_back(name, value.get<std::string>());
  }
  return settings;
}

// Edge functions are apps of their own, all with the same runtime and secrets.
void add_functions(const Json& configuration, Options& options) {
  auto functions = configuration.find(name_of(&Configuration::functions));
  if (functions == configuration.end() || !functions->is_array() || functions->empty()) return;

  Json secrets = configuration.value(name_of(&Configuration::function_env), Json());
  if (!secrets.is_object()) secrets = Json::object();
  for (const Json& function : *functions) {
    ComputeApp app{required(function, &Function::name, "missing function name"), "deno",
                   required(function, &Function::path, "missing function path"),
                   text(function, &Function::main).value_or("")};
    if (!is_app_name(app.name) || app.path.empty()) throw Error("invalid function configuration");
    auto add = [&](std::string name, std::string value) {
      options.compute_env.push_back({app.name, std::move(name), std::move(value)});
    };
    add("DENO_DIR", "/app/.kivo-deps");
    if (std::filesystem::is_regular_file(app.path + "/.kivo-prepared.json")) add(compute::only_cached, "1");
    for (const auto& [name, value] : secrets.items())
      add(name, value.is_string() ? value.get<std::string>() : throw Error("invalid function secret"));
    options.compute_apps.push_back(std::move(app));
  }

  const std::filesystem::path runtime =
      required(configuration, &Configuration::function_runtime, "missing function runtime addon");
  if (!runtime.is_absolute() || !std::filesystem::is_regular_file(runtime / "deno/fs.json"))
    throw Error("invalid function runtime addon");
  options.compute_runtimes = runtime;
  options.compute_memory_mb = 512;
  options.compute_idle_stop = std::chrono::seconds(30);
}

}  // namespace

Json describe_desktop() {
  const auto obstacle = compute::obstacle();
  if (obstacle) services::say("Compute is off, as this system lets no container start: " + *obstacle);
  return {
      {"capabilities",
       {{"addon_protocol", 1}, {"compute", !obstacle}, {"edge_functions", false}, {"embedded_deno", false}}},
      {"patch", desktop::protocol_tag},
      {"protocol", desktop::protocol},
      {"services", carried_services()},
      {"smtp", true},
      {"upstream", desktop::build},
  };
}

void require_core_services() {
  const Json services = carried_services();
  for (const Json& carried : services)
    if (!carried.get<bool>()) throw Error("desktop requires all five core services");
}

DesktopSettings read_desktop_configuration(const Fd& input, Options& options) {
  const Json configuration = parse(read_line(input));
  if (!configuration.is_object()) throw Error("missing desktop credential");
  options.jwt_secret = credential(configuration, &Configuration::jwt_secret);
  const std::string password = credential(configuration, &Configuration::db_password);
  if (!options.db_url) options.db_password = password;

  DesktopSettings settings;
  settings.gateway_token = credential(configuration, &Configuration::gateway_token);
  if (settings.gateway_token.size() < 32) throw Error("invalid gateway credential");
  settings.auth_env = auth_settings(configuration);
  settings.db_ports = record::from_json<decltype(Configuration::db_ports)>(
      configuration.value(name_of(&Configuration::db_ports), Json::object()));
  settings.function_api_url = text(configuration, &Configuration::function_api_url);
  settings.function_client = text(configuration, &Configuration::function_client);
  for (const Json& place : configuration.value(name_of(&Configuration::function_outbound), Json::array()))
    settings.function_outbound.push_back(place.is_string() ? place.get<std::string>()
                                                           : throw Error("invalid function outbound list"));
  settings.s3_secret = text(configuration, &Configuration::s3_secret);
  for (const StorageSetting& setting : storage_settings)
    if (const Json value = configuration.value(setting.member, Json());
        value.is_boolean() || value.is_number_unsigned())
      settings.storage_env.emplace_back(setting.variable, value.dump());
  add_functions(configuration, options);
  return settings;
}

}  // namespace kivo::run
