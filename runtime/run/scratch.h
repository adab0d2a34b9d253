// A directory for a guest's own files, which go with it.
#pragma once

#include <filesystem>

#include "common/fd.h"

namespace kivo::run {

class ScratchDirectory {
 public:
  // Makes one among the temporary files, and throws away what killed runs have left there.
  ScratchDirectory();
  ~ScratchDirectory();
  ScratchDirectory(const ScratchDirectory&) = delete;

  const std::filesystem::path& path() const { return path_; }

 private:
  std::filesystem::path path_;
  Fd lock_;  // on the directory itself, as long as it is in use
};

}  // namespace kivo::run
