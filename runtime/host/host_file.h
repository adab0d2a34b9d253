// Files and streams of this machine, as descriptors of a guest.
#pragma once

#include <sys/stat.h>

#include <array>

#include "runtime/host/descriptor.h"

namespace kivo::host {

class HostFile final : public Descriptor {
 public:
  HostFile(Fd file, bool readable, bool writable) : Descriptor(readable, writable), file_(std::move(file)) {}

  FileType type() override;
  FileStatus status() override;
  uint16_t flags() override;

  size_t read(Call& call, std::span<const iovec> places) override;
  size_t write(Call& call, std::span<const iovec> places) override;
  size_t read_at(std::span<const iovec> places, uint64_t offset) override;
  size_t write_at(std::span<const iovec> places, uint64_t offset) override;
  uint64_t seek(int64_t offset, int whence) override;
  void flush() override;
  void flush_data() override;
  void advise() override {}
  void set_size(uint64_t size) override;
  void set_times(const Times& times) override;

  Wait wait() override;
  uint64_t available() override;
  int host() override { return file_.get(); }

 private:
  const Fd file_;
};

// What the machine says of a file, as guests see it.
FileStatus status_of(int host);
FileStatus to_status(const struct statx& found);
FileType to_type(mode_t mode);
std::array<timespec, 2> to_host(const Times& times);

}  // namespace kivo::host
