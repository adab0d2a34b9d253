// Which options belong together, and what they mean for the database.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "runtime/proxy/sql_port.h"
#include "runtime/run/options.h"

namespace kivo::run {

struct EmbeddedDatabase {
  std::filesystem::path data_dir;
  std::optional<std::string> password;  // none: the one that is kept beside the data directory
  std::optional<Address> listen;
  std::shared_ptr<proxy::DatabaseTls> tls;
  IdleLimit idle_limit;
};

// A URL for each service.
struct ExternalDatabase {
  std::string auth, postgrest, realtime, storage;
};

using Database = std::variant<EmbeddedDatabase, ExternalDatabase>;

// Throws an Error for the first option that doesn't fit. Nothing has been started or written then.
Database check_options(const Options& options);

}  // namespace kivo::run
