// What a guest's descriptor numbers stand for. Each kind of file, directory, socket and
// pipe is a class of its own, which answers what it can do; the answers here are those
// of all other kinds.
#pragma once

#include <sys/uio.h>

#include <memory>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "common/fd.h"
#include "common/mutex.h"
#include "runtime/host/errors.h"

namespace kivo::host {

struct Call;

enum class FileType : uint8_t {  // by their numbers in guest memory
  unknown = 0,
  block_device = 1,
  character_device = 2,
  directory = 3,
  regular_file = 4,
  datagram_socket = 5,
  stream_socket = 6,
  symbolic_link = 7,
};

enum Flag : uint16_t { append = 1, dsync = 2, nonblock = 4, rsync = 8, sync = 16 };

struct FileStatus {
  uint64_t device = 0, inode = 0;
  FileType type = FileType::unknown;
  uint64_t links = 0, size = 0;
  uint64_t accessed = 0, modified = 0, created = 0;  // nanoseconds since 1970
};

// Which times to change: to a value, to now (`now`), or not at all.
struct Times {
  struct Now {};
  using Change = std::variant<std::monostate, Now, uint64_t>;
  Change accessed, modified;
};

// How poll_oneoff waits for a descriptor.
struct Wait {
  int host = -1;              // the host descriptor to poll; -1: ready at once
  bool notification = false;  // it only becomes readable, and that counts for reading and writing
};

// One open file, directory, socket or pipe. Numbers of several guests and calls in
// progress share it; what it holds is released with the last of them. Failures are
// thrown as Errno. Any thread may call anything at any time.
class Descriptor {
 public:
  Descriptor(bool readable, bool writable) : readable(readable), writable(writable) {}
  virtual ~Descriptor() = default;
  Descriptor(const Descriptor&) = delete;

  const bool readable, writable;

  virtual FileType type() = 0;
  virtual FileStatus status() { return {.type = type()}; }
  virtual uint16_t flags() { return 0; }
  virtual void set_flags(uint16_t) { throw Errno::badf; }

  // At the descriptor's own position, if it has one. Both return the bytes moved.
  virtual size_t read(Call&, std::span<const iovec>) { throw Errno::badf; }
  virtual size_t write(Call&, std::span<const iovec>) { throw Errno::badf; }

  virtual size_t read_at(std::span<const iovec>, uint64_t /*offset*/) { throw Errno::badf; }
  virtual size_t write_at(std::span<const iovec>, uint64_t /*offset*/) { throw Errno::badf; }
  virtual uint64_t seek(int64_t /*offset*/, int /*whence: SEEK_*/) { throw Errno::badf; }
  virtual void flush() {}
  virtual void flush_data() { flush(); }  // without times and the like
  virtual void advise() { throw Errno::badf; }
  virtual void set_size(uint64_t) { throw Errno::badf; }
  virtual void set_times(const Times&) { throw Errno::badf; }

  virtual Wait wait() { return {}; }
  virtual uint64_t available() { return 1; }  // bytes to read at once, at least 1

  // The host descriptor that sock_recv, sock_send and sock_shutdown work on.
  virtual int host() { throw Errno::badf; }
  // Whether a read or write that finds the host descriptor not ready waits for it.
  virtual bool blocks() { return false; }
};

// A guest's descriptor numbers. All its threads share one table.
class DescriptorTable {
 public:
  DescriptorTable() = default;
  DescriptorTable(const DescriptorTable& other);  // shares the descriptors
  DescriptorTable& operator=(const DescriptorTable& other);

  // Gives the lowest free number, but never again 0, 1 or 2.
  uint32_t insert(std::shared_ptr<Descriptor> descriptor);

  std::shared_ptr<Descriptor> get(uint32_t number);  // throws Errno::badf, as all below
  uint32_t duplicate(uint32_t number);
  void close(uint32_t number);
  void renumber(uint32_t from, uint32_t to);

  // Puts `next` in the place of `expected`, if the number still stands for that.
  void replace(uint32_t number, const std::shared_ptr<Descriptor>& expected,
               std::shared_ptr<Descriptor> next);

 private:
  std::shared_ptr<Descriptor>& slot(uint32_t number) REQUIRES(lock_);

  mutable Mutex lock_;
  std::vector<std::shared_ptr<Descriptor>> slots_ GUARDED_BY(lock_);
};

// What a guest finds when it starts. `name` is the path under which it sees a directory.
class Image;
std::shared_ptr<Descriptor> standard_stream(int host);  // 0, 1 or 2, never closed
std::shared_ptr<Descriptor> log_stream();               // 2, for what commands no terminal
std::shared_ptr<Descriptor> host_directory(Fd directory, std::string name, bool writable);
std::shared_ptr<Descriptor> mapped_file(Fd directory, std::string file_name, std::string name);
std::shared_ptr<Descriptor> image_directory(std::shared_ptr<const Image> image, std::string name);
std::shared_ptr<Descriptor> listener(Fd socket);
std::shared_ptr<Descriptor> notify_channel(Fd channel);

}  // namespace kivo::host
