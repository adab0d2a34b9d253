// For tests: a directory that goes with its owner.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include "common/error.h"

namespace kivo {

class Temporary {
 public:
  Temporary() {
    std::string name = std::filesystem::temp_directory_path() / "kivo-XXXXXX";
    if (!mkdtemp(name.data())) throw Error::system("cannot make a temporary directory");
    path_ = name;
  }
  Temporary(const Temporary&) = delete;
  ~Temporary() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }

  const std::filesystem::path& path() const { return path_; }
  operator const std::filesystem::path&() const { return path_; }
  std::filesystem::path operator/(const std::filesystem::path& name) const { return path_ / name; }

 private:
  std::filesystem::path path_;
};

}  // namespace kivo
