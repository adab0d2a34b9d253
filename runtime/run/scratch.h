// A directory for a guest's own files, which go with it.
#pragma once

#include <filesystem>
#include <string>

#include "common/fd.h"

namespace kivo::run {

class ScratchDirectory {
 public:
  // Makes one among the temporary files, and throws away what killed runs have left there.
  ScratchDirectory();
  ~ScratchDirectory();
  ScratchDirectory(const ScratchDirectory&) = delete;

  const std::filesystem::path& path() const { return path_; }

  // The same, but always short, for this process alone: the address of a Unix socket has little room.
  std::string short_path() const { return "/proc/self/fd/" + std::to_string(lock_.get()); }

 private:
  std::filesystem::path path_;
  Fd lock_;  // on the directory itself, as long as it is in use
};

}  // namespace kivo::run
