// What the functions on files and those on paths take and give alike.
#pragma once

#include "runtime/host/guest.h"

namespace kivo::host {

// Text in UTF-8, or Errno::ilseq. Throws Errno::nametoolong for more than 64 KiB.
std::string read_path(Call& call, uint32_t address, uint32_t size);

// `flags`: 1 sets the access time, 2 sets it to now; 4 and 8 do so for the modification time.
Times read_times(uint64_t accessed, uint64_t modified, uint32_t flags);

// A file's status as it lies in guest memory.
struct StatusRecord {
  explicit StatusRecord(const FileStatus& status)
      : device(status.device),
        inode(status.inode),
        type(status.type),
        links(status.links),
        size(status.size),
        accessed(status.accessed),
        modified(status.modified),
        created(status.created) {}

  uint64_t device, inode;
  FileType type;
  uint8_t zeros[7] = {};
  uint64_t links, size, accessed, modified, created;
};
static_assert(sizeof(StatusRecord) == 64);

}  // namespace kivo::host
