// The database that this program carries: PostgreSQL as a guest.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/mutex.h"
#include "runtime/host/directory.h"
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

  // The same with further extensions. They come from directories that are laid out like an installation, as
  // this program finds them now. Throws an Error for one without extensions, and for a file that is in two.
  Package with_extensions(const std::vector<std::filesystem::path>& directories) const;

  // A cluster without processes.
  std::unique_ptr<cluster::Cluster> new_cluster(
      cluster::Cluster::Stuck stuck = cluster::Cluster::Stuck::exits) const;

  // The files of a new database in memory, as the server finds them. They are gone with the last who holds
  // them.
  std::shared_ptr<host::Tree> new_data() const;

  // PostgreSQL over a database's files. It reads `input`, and tells its standard error to people.
  cluster::Launch launch(std::shared_ptr<host::Tree> data, std::vector<std::string> arguments,
                         Fd input) const;

 private:
  std::optional<std::filesystem::path> cache_dir_;
  std::shared_ptr<cluster::Program> program_;
  std::shared_ptr<const host::Image> files_;
  std::shared_ptr<host::Directory> installed_;  // the files as the server finds them

  // All databases in memory share it, except for what they change.
  struct Template {
    Mutex lock;
    std::shared_ptr<const host::Image> image GUARDED_BY(lock);
  };
  std::shared_ptr<Template> template_ = std::make_shared<Template>();
};

// The files in a data directory, as the server finds them.
std::shared_ptr<host::Tree> data_on_disk(const std::filesystem::path& data_dir);

}  // namespace kivo::postgres
