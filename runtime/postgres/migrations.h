// What the services have to do once to a new database before they can use it.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "common/async/task.h"
#include "runtime/services/guest.h"
#include "runtime/services/state.h"

namespace kivo::postgres {

// Whether the data directory's database was migrated before.
bool migrated(const std::filesystem::path& data_dir);

// Runs the jobs side by side and remembers their success in the data directory.
class Migrations {
 public:
  // Keeps `database` until the end. `done` is called once, on the loop: with the first job's failure in
  // their order, or "" after success.
  Migrations(Executor loop, std::vector<services::MigrationJob> jobs, std::filesystem::path data_dir,
             services::Hold database, std::function<void(std::string)> done);
  ~Migrations();  // kills what still runs; `done` isn't called any more

 private:
  struct Run;
  std::shared_ptr<Run> run_;
};

}  // namespace kivo::postgres
