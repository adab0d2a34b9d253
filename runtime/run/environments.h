// What each service guest finds in its environment.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "runtime/compute/app/outbound.h"
#include "runtime/run/checks.h"
#include "runtime/run/desktop.h"
#include "runtime/services/guest.h"

namespace kivo::run {

// What the services of a run have in common.
struct Surroundings {
  ExternalDatabase urls;
  std::string jwt_secret;
  std::string auth_url;  // of Auth, as clients reach it
  std::string site_url;
  std::optional<std::filesystem::path> certificates;  // the authorities that guests trust
  std::optional<DesktopSettings> desktop;

  // As this machine's own programs reach them.
  http::Address proxy;
  std::optional<http::Address> database;  // the embedded one
  std::string database_password;
  std::filesystem::path data_dir;
};

// Where guests find the directory of the certificates.
inline constexpr const char* certificates_mount = "/kivo/ca";

// The machine's certificate bundle, or the one that SSL_CERT_FILE names.
std::optional<std::filesystem::path> find_certificates();

services::Environment postgrest_environment(const Surroundings& run);
services::Environment auth_environment(const Surroundings& run);
services::Environment storage_environment(const Surroundings& run, std::uint16_t port,
                                          std::uint16_t admin_port);

// What every app finds in its environment, and where it may connect to. An Error tells what the desktop
// configuration lacks.
struct AppSurroundings {
  services::Environment environment;
  std::vector<compute::Outbound> ways;
};
AppSurroundings app_surroundings(const Surroundings& run);

// Throws an Error if the database's URL lacks a part.
services::Environment realtime_environment(const Surroundings& run);

// The Host header that tells the realtime service whose request it is.
inline constexpr const char* realtime_host = "realtime-dev.localhost";

}  // namespace kivo::run
