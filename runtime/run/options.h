// The command line and its environment variables.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/http/address.h"
#include "runtime/services/service.h"

namespace kivo::run {

using http::Address;
using services::IdleLimit;

struct ComputeApp {
  std::string name;
  std::string kind;  // "node", "deno" or "image"
  std::string path;
};

struct ComputeVariable {
  std::string app, name, value;
};

struct DatabaseListen {
  std::optional<Address> address;  // none: off
};

struct Options {
  std::string subcommand;  // empty: the run itself
  std::string guest_name;  // of compute-guest

  bool desktop = false;
  std::optional<std::string> public_url;
  Address listen;
  std::optional<std::string> db_url, auth_db_url, postgrest_db_url, realtime_db_url, storage_db_url;
  std::optional<std::string> jwt_secret;
  std::string site_url;
  std::optional<std::filesystem::path> cache_dir, storage_dir;
  IdleLimit auth_idle_stop, postgrest_idle_stop, realtime_idle_stop, storage_idle_stop;
  std::vector<ComputeApp> compute_apps;
  std::vector<ComputeVariable> compute_env;
  std::optional<std::filesystem::path> compute_runtimes;
  IdleLimit compute_idle_stop;
  std::uint32_t compute_memory_mb = 0;
  std::optional<std::filesystem::path> data_dir;
  std::optional<DatabaseListen> db_listen;
  std::optional<std::string> db_password;
  std::optional<std::filesystem::path> db_tls_cert, db_tls_key;
  std::optional<IdleLimit> db_idle_stop;
};

// What the program does without options, or the status with which it ends: 0 after help, 2 after a
// command line that it doesn't understand.
struct Parsed {
  std::optional<Options> options;
  int status = 0;
};
Parsed parse_options(int count, const char* const* arguments);

// "off", "90", "90s", "5m", "1h". Throws an Error that names the text.
IdleLimit parse_idle_limit(std::string_view text);

// "NAME=KIND:PATH" and "NAME:KEY=VALUE". Both throw an Error that names the text.
ComputeApp parse_compute_app(std::string_view text);
ComputeVariable parse_compute_variable(std::string_view text);

}  // namespace kivo::run
