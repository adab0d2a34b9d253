// The database that this program carries: PostgreSQL as a guest.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "runtime/host/image.h"
#include "runtime/postgres/cluster/cluster.h"

namespace kivo::postgres {

// Whether this build has it.
bool bundled();

// The files of a new database, as an image.
std::shared_ptr<const host::Image> load_template();

class Package {
 public:
  // `cache_dir` keeps compiled code. Throws an Error.
  explicit Package(const std::optional<std::filesystem::path>& cache_dir);

  // A cluster without processes.
  std::unique_ptr<cluster::Cluster> new_cluster() const;

  // PostgreSQL over a data directory. It reads `input`, and tells its standard error to people.
  cluster::Launch launch(const std::filesystem::path& data_dir, std::vector<std::string> arguments,
                         Fd input) const;

 private:
  const std::optional<std::filesystem::path> cache_dir_;
  std::shared_ptr<cluster::Program> program_;
  std::shared_ptr<const host::Image> files_;
};

}  // namespace kivo::postgres
