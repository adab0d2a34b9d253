// The recent log lines of all projects, in one small database.
//
// Writers never wait: an entry goes into a queue, and a thread writes from all of them in turn to the disk,
// dropping what has become old. What doesn't fit is counted, not kept. However much one project says, what
// others say is kept, and so is what a project says itself however much it is asked for.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "common/json.h"

namespace kivo::installation {

class Logs {
 public:
  Logs();
  ~Logs();

  // Opens `diagnostics.sqlite` in the folder. Until then records vanish. A damaged file is set aside, and a
  // new one begun.
  void open(const std::filesystem::path& folder);

  void record(std::string_view project, std::string_view service, std::string_view message, Json metadata);

  // The file, once it has all that was recorded before, for log_store::read(). That may take a second: call
  // it on the blocking pool.
  std::filesystem::path settled() const;

  // Entries and batches lost so far.
  std::uint64_t failures() const;

 private:
  struct Store;
  std::shared_ptr<Store> store_;
  std::atomic<std::uint64_t> failures_ = 0;
};

}  // namespace kivo::installation
