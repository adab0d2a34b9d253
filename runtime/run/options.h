// The command line and the environment variables that stand in for it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "runtime/run/values.h"

namespace kivo::run {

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

// Without options the program ends with `status`: 0 after help, 2 after a command line that it doesn't
// understand. Secrets are taken out of the environment, so that no child inherits them.
struct Parsed {
  std::optional<Options> options;
  int status = 0;
};
Parsed parse_options(int count, const char* const* arguments);

}  // namespace kivo::run
