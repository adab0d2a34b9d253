// What guests do with the numbers of their open files: the functions named fd_.
#include <limits>

#include "runtime/host/arguments.h"
#include "runtime/host/directory.h"
#include "runtime/host/imports.h"

namespace kivo::host {
namespace {

// Only reported by fd_fdstat_get; what is really allowed is decided by the descriptor's readable
// and writable.
constexpr uint64_t read_right = 1 << 1, write_right = 1 << 6;
constexpr uint64_t directory_rights = 0x7b7fe00, rights_below_a_directory = 0xff7ffff;

// The zero fields fill what would be padding, so that no stray host bytes reach the guest: flags
// lie at 2, the rights at 8 and 16.
struct DescriptorStatus {  // as it lies in guest memory
  FileType type;
  uint8_t zero = 0;
  uint16_t flags;
  uint32_t zeros = 0;
  uint64_t rights, rights_below;
};
// Precedes each name in what fd_readdir writes. `next` is the cookie that continues after this
// entry; the name follows at once, with no NUL and no padding.
struct EntryHeader {
  uint64_t next, inode;
  uint32_t name_size;
  FileType type;
  uint8_t zeros[3] = {};
};
struct Preopen {
  uint32_t kind = 0;  // a directory
  uint32_t name_size;
};
// These are copied to the guest byte for byte, so a changed size would break the layout it
// expects.
static_assert(sizeof(DescriptorStatus) == 24 && sizeof(EntryHeader) == 24 && sizeof(Preopen) == 8);

// Callers use the result without a null check, so an unknown number has to surface as a throw.
// Holding the shared pointer keeps the descriptor alive if another thread closes the number during
// the call.
std::shared_ptr<Descriptor> find(Call& call, uint32_t fd) { return call.guest.descriptors.get(fd); }

// --------------------------------------------------------- Reading and writing

std::shared_ptr<Descriptor> find_readable(Call& call, uint32_t fd) {
  auto found = find(call, fd);
  if (!found->readable) throw Errno::badf;
  return found;
}

std::shared_ptr<Descriptor> find_writable(Call& call, uint32_t fd) {
  auto found = find(call, fd);
  if (!found->writable) throw Errno::badf;
  return found;
}

// A count beyond 32 bits is capped, as a plain cast would wrap: 4294967296 would be told as 0.
void write_count(Call& call, uint32_t address, size_t count) {
  call.memory.write(address, uint32_t(std::min<size_t>(count, std::numeric_limits<uint32_t>::max())));
}

void fd_read(Call& call, uint32_t fd, uint32_t iovs, uint32_t iovs_len, uint32_t nread) {
  auto file = find_readable(call, fd);
  Buffers buffers(call.memory, iovs, iovs_len);
  // Checked before the read, or a bad address would fail only after bytes had been taken from the
  // file. The other reads and writes keep this order too.
  call.memory.check(nread, 4, 4);
  size_t done = file->read(call, buffers.to_fill());
  buffers.filled(done);
  write_count(call, nread, done);
}

void fd_pread(Call& call, uint32_t fd, uint32_t iovs, uint32_t iovs_len, uint64_t offset, uint32_t nread) {
  auto file = find_readable(call, fd);
  Buffers buffers(call.memory, iovs, iovs_len);
  call.memory.check(nread, 4, 4);
  size_t done = file->read_at(buffers.to_fill(), offset);
  buffers.filled(done);
  write_count(call, nread, done);
}

void fd_write(Call& call, uint32_t fd, uint32_t iovs, uint32_t iovs_len, uint32_t nwritten) {
  auto file = find_writable(call, fd);
  Buffers buffers(call.memory, iovs, iovs_len);
  call.memory.check(nwritten, 4, 4);
  write_count(call, nwritten, file->write(call, buffers.to_write()));
}

void fd_pwrite(Call& call, uint32_t fd, uint32_t iovs, uint32_t iovs_len, uint64_t offset,
               uint32_t nwritten) {
  auto file = find_writable(call, fd);
  Buffers buffers(call.memory, iovs, iovs_len);
  call.memory.check(nwritten, 4, 4);
  write_count(call, nwritten, file->write_at(buffers.to_write(), offset));
}

// `whence` is an index into the host's constants: 0 from the start, 1 from the current position, 2
// from the end. Anything higher is refused before the descriptor is looked up.
void fd_seek(Call& call, uint32_t fd, int64_t offset, uint32_t whence, uint32_t position) {
  constexpr int host_whence[] = {SEEK_SET, SEEK_CUR, SEEK_END};
  if (whence >= std::size(host_whence)) throw Errno::inval;
  auto file = find(call, fd);
  try {
    // Checked ahead of the real seek, so that a bad address leaves the position where it was.
    call.memory.check(position, 8, 8);
  } catch (Errno) {
    file->seek(0, SEEK_CUR);  // what has no position says so first
    throw;
  }
  call.memory.write(position, file->seek(offset, host_whence[whence]));
}

// Moving by 0 from the current position (whence 1) changes nothing and reports where it is.
void fd_tell(Call& call, uint32_t fd, uint32_t position) { fd_seek(call, fd, 0, 1, position); }

void fd_sync(Call& call, uint32_t fd) { find(call, fd)->flush(); }
void fd_datasync(Call& call, uint32_t fd) { find(call, fd)->flush_data(); }

// The range is ignored and the advice is only checked to be one of 0 to 5; advise() is told
// neither.
void fd_advise(Call& call, uint32_t fd, uint64_t, uint64_t, uint32_t advice) {
  if (advice > 5) throw Errno::inval;
  find(call, fd)->advise();
}

// ------------------------------------------------------------ Status and flags

void fd_close(Call& call, uint32_t fd) { call.guest.descriptors.close(fd); }

void fd_renumber(Call& call, uint32_t fd, uint32_t to) { call.guest.descriptors.renumber(fd, to); }

void fd_fdstat_get(Call& call, uint32_t fd, uint32_t address) {
  auto found = find(call, fd);
  call.memory.check(address, sizeof(DescriptorStatus), 8);
  DescriptorStatus status{.type = found->type(), .flags = found->flags(), .rights = 0, .rights_below = 0};
  if (dynamic_cast<Directory*>(found.get())) {
    status.rights = directory_rights;
    status.rights_below = rights_below_a_directory;
  } else {
    // Something both readable and writable gets 2 | 64 = 66. rights_below stays 0, as nothing is
    // opened below a file.
    status.rights = (found->readable ? read_right : 0) | (found->writable ? write_right : 0);
  }
  call.memory.write(address, status);
}

void fd_fdstat_set_flags(Call& call, uint32_t fd, uint32_t flags) {
  // Five flag bits give 0 to 31, so the cast below loses nothing.
  if (flags > 31) throw Errno::inval;
  find(call, fd)->set_flags(uint16_t(flags));
}

// Looks the descriptor up only for the error of a bad number, which goes before notsup. The table
// uses it for fd_allocate as well, which takes the same parameters.
void fd_fdstat_set_rights(Call& call, uint32_t fd, uint64_t, uint64_t) {
  find(call, fd);
  throw Errno::notsup;
}

void fd_filestat_get(Call& call, uint32_t fd, uint32_t address) {
  auto found = find(call, fd);
  call.memory.check(address, sizeof(StatusRecord), 8);
  call.memory.write(address, StatusRecord(found->status()));
}

void fd_filestat_set_size(Call& call, uint32_t fd, uint64_t size) { find(call, fd)->set_size(size); }

void fd_filestat_set_times(Call& call, uint32_t fd, uint64_t accessed, uint64_t modified, uint32_t flags) {
  // Read first, so that parameters refused here are reported ahead of a bad descriptor.
  Times times = read_times(accessed, modified, flags);
  find(call, fd)->set_times(times);
}

// ----------------------------------------------------------------- Directories

void fd_readdir(Call& call, uint32_t fd, uint32_t buffer, uint32_t size, uint64_t cookie, uint32_t used) {
  auto tree = std::dynamic_pointer_cast<Tree>(find(call, fd));
  if (!tree) throw Errno::badf;
  call.memory.check(used, 4, 4);
  auto entries = tree->list(cookie == 0);
  std::string text;
  // The cookie is the index of the first entry wanted, and one past the end lists nothing. With a
  // size of 100 and names of 10 bytes, each entry takes 34: the loop stops after three, at 102,
  // and the text is cut to 100. The last whole entry has 2 as `next`, with which the guest gets
  // the third one complete.
  for (uint64_t at = cookie; at < entries->size() && text.size() < size; ++at) {
    const DirectoryEntry& entry = (*entries)[at];
    EntryHeader header{at + 1, entry.inode, uint32_t(entry.name.size()), entry.type};
    text.append(reinterpret_cast<const char*>(&header), sizeof header);
    text.append(entry.name);
  }
  text.resize(std::min<size_t>(text.size(), size));  // the guest sees a full buffer, and asks again
  if (!text.empty()) call.memory.write_bytes(buffer, text);
  // Less than `size` means that the directory has ended, as the loop stops short of it only when
  // out of entries.
  call.memory.write(used, uint32_t(text.size()));
}

// The reference points into the directory, so the caller must hold on to that while using the
// name. A directory opened later by the guest may have none.
const std::string& preopen_name(const Directory& directory) {
  if (!directory.name) throw Errno::notsup;
  return *directory.name;
}

// wasi-libc asks this of each number from 3 upwards until it hears badf, to find the directories
// it was given.
void fd_prestat_get(Call& call, uint32_t fd, uint32_t address) {
  auto directory = std::dynamic_pointer_cast<Directory>(find(call, fd));
  if (!directory) throw Errno::badf;
  call.memory.write(address, Preopen{.name_size = uint32_t(preopen_name(*directory).size())});
}

// Unlike fd_prestat_get, answers notdir both for an unknown number and for something that is no
// directory, which is why the lookup's error is swallowed.
void fd_prestat_dir_name(Call& call, uint32_t fd, uint32_t address, uint32_t size) {
  std::shared_ptr<Directory> directory;
  try {
    directory = std::dynamic_pointer_cast<Directory>(find(call, fd));
  } catch (Errno) {
  }
  if (!directory) throw Errno::notdir;
  const std::string& name = preopen_name(*directory);
  // The name is written without a NUL; its length comes from fd_prestat_get. A larger buffer is
  // fine, a smaller one gets nothing rather than a part.
  if (name.size() > size) throw Errno::nametoolong;
  call.memory.write_bytes(address, name);
}

constexpr Import functions[] = {
    {"wasi_snapshot_preview1", "fd_advise", answers<fd_advise>},
    {"wasi_snapshot_preview1", "fd_allocate", answers<fd_fdstat_set_rights>},
    {"wasi_snapshot_preview1", "fd_close", answers<fd_close>},
    {"wasi_snapshot_preview1", "fd_datasync", answers<fd_datasync>},
    {"wasi_snapshot_preview1", "fd_fdstat_get", answers<fd_fdstat_get>},
    {"wasi_snapshot_preview1", "fd_fdstat_set_flags", answers<fd_fdstat_set_flags>},
    {"wasi_snapshot_preview1", "fd_fdstat_set_rights", answers<fd_fdstat_set_rights>},
    {"wasi_snapshot_preview1", "fd_filestat_get", answers<fd_filestat_get>},
    {"wasi_snapshot_preview1", "fd_filestat_set_size", answers<fd_filestat_set_size>},
    {"wasi_snapshot_preview1", "fd_filestat_set_times", answers<fd_filestat_set_times>},
    {"wasi_snapshot_preview1", "fd_pread", answers<fd_pread>},
    {"wasi_snapshot_preview1", "fd_prestat_dir_name", answers<fd_prestat_dir_name>},
    {"wasi_snapshot_preview1", "fd_prestat_get", answers<fd_prestat_get>},
    {"wasi_snapshot_preview1", "fd_pwrite", answers<fd_pwrite>},
    {"wasi_snapshot_preview1", "fd_read", answers<fd_read>},
    {"wasi_snapshot_preview1", "fd_readdir", answers<fd_readdir>},
    {"wasi_snapshot_preview1", "fd_renumber", answers<fd_renumber>},
    {"wasi_snapshot_preview1", "fd_seek", answers<fd_seek>},
    {"wasi_snapshot_preview1", "fd_sync", answers<fd_sync>},
    {"wasi_snapshot_preview1", "fd_tell", answers<fd_tell>},
    {"wasi_snapshot_preview1", "fd_write", answers<fd_write>},
};

}  // namespace

const Imports file_functions = functions;

}  // namespace kivo::host
