// The start of a run, up to the point where only the database is waited for.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/async/task.h"
#include "runtime/postgres/tier.h"
#include "runtime/proxy/proxies.h"
#include "runtime/run/checks.h"
#include "runtime/run/desktop.h"
#include "runtime/run/service_table.h"

namespace kivo::run {

// What a run consists of. Clients may connect from the start: they are served once the ports are.
struct Started {
  std::filesystem::path data_dir;        // of the embedded database
  std::unique_ptr<postgres::Tier> tier;  // starting; null with an external database
  std::vector<std::string> unprepared;   // labels of the services that an external database is new to
  std::unique_ptr<ServiceTable> table;
  proxy::Ports ports;
};

// Throws an Error, and leaves nothing behind then.
Started start(Executor loop, const Options& options, const Database& database,
              const std::optional<DesktopSettings>& desktop);

}  // namespace kivo::run
