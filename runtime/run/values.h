// The values that options take. Every reader throws an Error that names a text it refuses.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "common/http/address.h"
#include "runtime/compute/apps.h"
#include "runtime/services/service.h"

namespace kivo::run {

using http::Address;
using services::IdleLimit;

using ComputeApp = compute::App;
using ComputeVariable = compute::Variable;

struct DatabaseListen {
  std::optional<Address> address;  // none: off
};

IdleLimit parse_idle_limit(std::string_view text);  // "off", "90", "90s", "5m", "1h"
Address parse_address(std::string_view text);       // "127.0.0.1:54321", "[::1]:54321"
DatabaseListen parse_db_listen(std::string_view text);
bool is_app_name(std::string_view name);
ComputeApp parse_compute_app(std::string_view text);            // "NAME=KIND:PATH"
ComputeVariable parse_compute_variable(std::string_view text);  // "NAME:KEY=VALUE"

}  // namespace kivo::run
