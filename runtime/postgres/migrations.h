// What the services have to do to a database before they can use it.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/async/task.h"
#include "runtime/services/guest.h"
#include "runtime/services/state.h"

namespace kivo::postgres {

// Those of the jobs that weren't done yet on the data directory's database, by the guests as they are now.
std::vector<services::MigrationJob> missing_migrations(std::vector<services::MigrationJob> jobs,
                                                       const std::filesystem::path& data_dir);

// Runs the jobs side by side and remembers in the data directory, if there is one, which ones succeeded.
class Migrations {
 public:
  // Keeps `database` until the end. `done` is called once, on the loop: with the first job's failure in
  // their order, or "" after success.
  Migrations(Executor loop, std::vector<services::MigrationJob> jobs, std::filesystem::path data_dir,
             std::optional<services::Hold> database, std::function<void(std::string)> done);
  ~Migrations();  // kills what still runs; `done` isn't called any more

 private:
  struct Run;
  std::shared_ptr<Run> run_;
};

}  // namespace kivo::postgres
