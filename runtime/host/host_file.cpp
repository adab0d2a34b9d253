/*
 * Carries out a guest's reads, writes and queries on descriptors of the host. HostFile owns its
 * descriptor and calls the host directly, while the standard streams borrow theirs and go through
 * when_ready() with the calling guest. Failures of the host become the guest's error numbers in
 * check(), and calls that change a file also pass through changed(). The conversions at the end
 * translate types, status and times, and directories use them too.
 */
#include "runtime/host/host_file.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cerrno>
#include <limits>

#include "common/print.h"
#include "runtime/host/channel.h"
#include "runtime/host/flushes.h"

namespace kivo::host {
namespace {

// Offsets from guests are unsigned; anything larger would turn negative as an off_t.
constexpr uint64_t largest_offset = std::numeric_limits<off_t>::max();

template <class Result>
Result check(Result result) {
  if (result < 0) throw from_errno(errno);
  return result;
}

// Of a call that changes a file.
template <class Result>
Result changed(Result result) {
  // A call that failed is counted as a change as well.
  file_changed();
  return check(result);
}

uint64_t to_nanoseconds(const statx_timestamp& time) {
  constexpr uint64_t second = 1'000'000'000, most = std::numeric_limits<uint64_t>::max();
  if (time.tv_sec < 0) return 0;
  // Saturates instead of wrapping. The limit is 18446744073 seconds, and that very second is
  // already cut, because adding up to 999999999 nanoseconds to it could pass 64 bits.
  return uint64_t(time.tv_sec) >= most / second ? most : time.tv_sec * second + time.tv_nsec;
}

// Files and directories are always ready, and so is a device that is no terminal.
Wait wait_for(int host) {
  struct stat status;
  // A descriptor that cannot be examined is left to be polled.
  if (fstat(host, &status)) return {host};
  bool ready =
      S_ISREG(status.st_mode) || S_ISDIR(status.st_mode) || (S_ISCHR(status.st_mode) && !isatty(host));
  return {ready ? -1 : host};
}

// Belongs to the process, which may have closed it: such a stream is empty and swallows
// what is written.
class StandardStream : public Descriptor {
 public:
  // Descriptor 0 can only be read, every other number only written.
  explicit StandardStream(int host) : Descriptor(host == 0, host != 0), host_(host) {}

  FileType type() override { return isatty(host_) ? FileType::character_device : FileType::unknown; }
  uint16_t flags() override { return host_ ? append : 0; }

  size_t read(Call& call, std::span<const iovec> places) override {
    const iovec place = first_place(places);
    // Asking for no bytes returns at once, without going through when_ready().
    if (!place.iov_len) return 0;
    return when_ready(call.guest, host_, POLLIN, true, [&]() -> ssize_t {
      ssize_t size = ::read(host_, place.iov_base, place.iov_len);
      // A closed input reads as its end.
      return size < 0 && errno == EBADF ? 0 : size;
    });
  }
  size_t write(Call& call, std::span<const iovec> places) override {
    return when_ready(call.guest, host_, POLLOUT, true, [&]() -> ssize_t {
      ssize_t size = writev(host_, places.data(), int(places.size()));
      // A closed output reports every byte as written, so the guest does not try the rest again.
      return size < 0 && errno == EBADF ? ssize_t(size_of(places)) : size;
    });
  }
  size_t read_at(std::span<const iovec>, uint64_t) override { throw Errno::spipe; }
  size_t write_at(std::span<const iovec>, uint64_t) override { throw Errno::spipe; }
  uint64_t seek(int64_t, int) override { throw Errno::spipe; }
  void advise() override { throw Errno::spipe; }

  Wait wait() override { return wait_for(host_); }
  uint64_t available() override { return readable_bytes(host_); }
  int host() override { return host_; }

 private:
  const int host_;
};

// Standard error whose text passes through tame() before it reaches the host.
struct LogStream final : StandardStream {
  LogStream() : StandardStream(2) {}
  size_t write(Call& call, std::span<const iovec> places) override {
    std::string text;
    // The places are joined first, so that tame() sees whole what a guest splits between two of
    // them. The copy is also what gets written, whatever the guest's other threads do to the
    // memory meanwhile.
    for (const iovec& place : places) text.append(static_cast<const char*>(place.iov_base), place.iov_len);
    tame(text);
    const iovec tamed{text.data(), text.size()};
    return StandardStream::write(call, {&tamed, 1});
  }
};

}  // namespace

std::shared_ptr<Descriptor> standard_stream(int host) { return std::make_shared<StandardStream>(host); }

std::shared_ptr<Descriptor> log_stream() { return std::make_shared<LogStream>(); }

FileType HostFile::type() {
  struct stat status;
  return fstat(file_.get(), &status) ? FileType::unknown : to_type(status.st_mode);
}

FileStatus HostFile::status() { return status_of(file_.get()); }

uint16_t HostFile::flags() {
  // A failing fcntl() gives -1, in which all bits are set and which would read as both flags; 0
  // reads as neither.
  int flags = std::max(0, fcntl(file_.get(), F_GETFL));
  return (flags & O_APPEND ? append : 0) | (flags & O_NONBLOCK ? nonblock : 0);
}

size_t HostFile::read(Call&, std::span<const iovec> places) {
  // Fills one place per call, so the guest may get fewer bytes than all its places hold.
  iovec place = first_place(places);
  return place.iov_len ? check(::read(file_.get(), place.iov_base, place.iov_len)) : 0;
}

size_t HostFile::write(Call&, std::span<const iovec> places) {
  return changed(writev(file_.get(), places.data(), int(places.size())));
}

size_t HostFile::read_at(std::span<const iovec> places, uint64_t offset) {
  // Refused before the cast to off_t below. pread() then leaves the file's own position where it
  // was.
  if (offset > largest_offset) throw Errno::inval;
  iovec place = first_place(places);
  return place.iov_len ? check(pread(file_.get(), place.iov_base, place.iov_len, off_t(offset))) : 0;
}

size_t HostFile::write_at(std::span<const iovec> places, uint64_t offset) {
  if (offset > largest_offset) throw Errno::inval;
  iovec place = first_place(places);
  return place.iov_len ? changed(pwrite(file_.get(), place.iov_base, place.iov_len, off_t(offset))) : 0;
}

uint64_t HostFile::seek(int64_t offset, int whence) { return check(lseek(file_.get(), offset, whence)); }

void HostFile::flush() { flush_file(file_.get()); }

void HostFile::flush_data() {
  // A signal may interrupt the wait, which is then begun again; other failures go to the guest.
  while (fdatasync(file_.get()) < 0)
    if (errno != EINTR) throw from_errno(errno);
}

void HostFile::set_size(uint64_t size) {
  // The guest's right is asked, not the host's: open_below() may have opened the file for writing
  // only because it was to be created or truncated.
  if (!writable) throw Errno::badf;
  if (size > largest_offset) throw Errno::fbig;
  changed(ftruncate(file_.get(), off_t(size)));
}

void HostFile::set_times(const Times& times) {
  // The host would let the file's owner do this through a descriptor opened for reading, so the
  // guest's right must be checked here.
  if (!writable) throw Errno::badf;
  check(futimens(file_.get(), to_host(times).data()));
}

Wait HostFile::wait() { return wait_for(file_.get()); }

uint64_t HostFile::available() { return readable_bytes(file_.get()); }

FileType to_type(mode_t mode) {
  switch (mode & S_IFMT) {
    case S_IFDIR:
      return FileType::directory;
    case S_IFREG:
      return FileType::regular_file;
    case S_IFLNK:
      return FileType::symbolic_link;
    case S_IFBLK:
      return FileType::block_device;
    case S_IFCHR:
      return FileType::character_device;
    case S_IFSOCK:
      return FileType::stream_socket;
    // Pipes end here, and so does the mode 0 of a directory entry whose type could not be found.
    default:
      return FileType::unknown;
  }
}

FileStatus status_of(int host) {
  struct statx found;
  // With AT_EMPTY_PATH the empty path means the descriptor itself. Unlike fstat(), statx() can
  // tell when the file was created.
  check(statx(host, "", AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, &found));
  return to_status(found);
}

FileStatus to_status(const struct statx& found) {
  // Not every file system records the creation time; `stx_mask` says whether the field was filled
  // in, and 0 stands for unknown.
  return {.device = makedev(found.stx_dev_major, found.stx_dev_minor),
          .inode = found.stx_ino,
          .type = to_type(found.stx_mode),
          .links = found.stx_nlink,
          .size = found.stx_size,
          .accessed = to_nanoseconds(found.stx_atime),
          .modified = to_nanoseconds(found.stx_mtime),
          .created = found.stx_mask & STATX_BTIME ? to_nanoseconds(found.stx_btime) : 0};
}

std::array<timespec, 2> to_host(const Times& times) {
  auto convert = [](const Times::Change& change) -> timespec {
    // 1500000000 nanoseconds become 1 second and 500000000 nanoseconds.
    if (auto* value = std::get_if<uint64_t>(&change))
      return {time_t(*value / 1'000'000'000), long(*value % 1'000'000'000)};
    // What is neither a value nor Now leaves that time as it is, so one of the two can be changed
    // alone.
    return {0, std::holds_alternative<Times::Now>(change) ? UTIME_NOW : UTIME_OMIT};
  };
  return {convert(times.accessed), convert(times.modified)};
}

}  // namespace kivo::host
