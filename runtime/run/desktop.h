// Desktop mode: what the application that starts this program hands it, and is told.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "common/fd.h"
#include "common/json.h"
#include "runtime/proxy/sql_port.h"
#include "runtime/run/options.h"
#include "runtime/services/guest.h"

namespace kivo::run {

// The protocol, and what this build offers: what `desktop-info` prints.
Json describe_desktop();

// Throws an Error unless this build carries a guest for each service that a project needs.
void require_core_services();

// What the configuration adds to the options.
struct DesktopSettings {
  std::string gateway_token;  // that each HTTP request must carry
  services::Environment auth_env;
  std::map<std::string, proxy::SessionSettings> db_ports;  // by address
  std::optional<std::string> function_api_url;
  std::optional<std::string> function_client;  // the address by which that knows whose functions ask
  std::vector<std::string> function_outbound;  // "host:port"
  std::optional<std::string> s3_secret;
  services::Environment storage_env;
};

// Reads one line from `input` and leaves what follows unread. Its secrets and functions go into the
// options. Throws an Error that tells nothing of the content.
DesktopSettings read_desktop_configuration(const Fd& input, Options& options);

}  // namespace kivo::run
