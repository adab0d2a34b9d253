// What a guest finds of a process around it: pipes, random numbers, a host name, memory
// to give back. Much of it answers only so that programs written for a whole system run.
#include <fcntl.h>
#include <sched.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>

#include "runtime/host/channel.h"
#include "runtime/host/imports.h"

namespace kivo::host {
namespace {

constexpr uint32_t guest_page = 65536;

struct Ends {
  Fd read, write;
  Ends() {
    int ends[2];
    // Setting close-on-exec in the same call leaves no moment in which a program started by
    // another thread could inherit the ends.
    if (pipe2(ends, O_CLOEXEC)) throw from_errno(errno);
    read = Fd(ends[0]);
    write = Fd(ends[1]);
  }
};

void pipe(Call& call, uint32_t out) {
  struct Numbers {
    uint32_t read, write;
  };
  // Comes before anything is opened, so a bad address leaves no descriptors behind in the guest's
  // table.
  call.memory.check(out, sizeof(Numbers), alignof(Numbers));
  Ends ends;
  auto read = std::make_shared<Pipe>(std::move(ends.read), Pipe::End::read);
  auto write = std::make_shared<Pipe>(std::move(ends.write), Pipe::End::write);
  call.memory.write(out, call.guest.descriptors.insert(std::move(read)));
  call.memory.write(out + 4, call.guest.descriptors.insert(std::move(write)));
}

// The reading end of a bridge through which programs could be started, were that allowed.
uint32_t forker(Call& call) {
  Ends ends;
  auto read = std::make_shared<Pipe>(std::move(ends.read), Pipe::End::read);
  {
    Lock lock(call.guest.forker_lock);
    // A guest has one bridge at most. Its writing end stays with the guest and nothing is written
    // there, so a reader finds the pipe quiet rather than ended.
    if (call.guest.forker_write_end) throw Errno::exist;
    call.guest.forker_write_end = std::move(ends.write);
  }
  return call.guest.descriptors.insert(std::move(read));
}

uint32_t forker_write(Call&, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t) { throw Errno::acces; }

void signal_fd(Call& call, uint32_t fd) {
  auto pipe = std::dynamic_pointer_cast<Pipe>(call.guest.descriptors.get(fd));
  // Anything but the writing end of a pipe is passed over without an error.
  if (!pipe || !pipe->writable) return;
  try {
    call.guest.signals->register_pipe(pipe);
  } catch (const Error&) {
    throw Errno::again;  // the guest may register once more
  }
}

uint32_t dup(Call& call, uint32_t fd) { return call.guest.descriptors.duplicate(fd); }

uint32_t getpid(Call&) { return uint32_t(::getpid()); }

void gethostname(Call& call, uint32_t buffer, uint32_t size) {
  char name[256] = {};
  // One byte less than the array, so that a zero follows even a name that the system cuts off.
  if (::gethostname(name, sizeof name - 1)) throw from_errno(errno);
  size_t length = strlen(name) + 1;
  // The size must cover the closing zero: "demo" needs 5 bytes. A smaller buffer is left
  // untouched.
  if (size < length) throw Errno::nametoolong;
  call.memory.write_bytes(buffer, {name, length});
}

void getifaddrs(Call&, uint32_t, uint32_t) {}
uint32_t path_mode(Call&, uint32_t, uint32_t, uint32_t) { throw Errno::nosys; }
uint32_t chmod(Call&, uint32_t, uint32_t, uint32_t) { throw Errno::perm; }

// Without the `::` this would call itself.
void sched_yield(Call&) { ::sched_yield(); }
void proc_raise(Call&, uint32_t) { throw Errno::nosys; }

void random_get(Call& call, uint32_t buffer, uint32_t size) {
  // Checks the whole range first, so one that is too long fails before any byte changes. After
  // that 600 bytes, for example, are filled in parts of 256, 256 and 88.
  uint8_t* at = call.memory.at(buffer, size);
  uint8_t bytes[256];  // the most that the system gives at once
  for (size_t part; size; size -= part, at += part) {
    if (call.guest.finished->done()) throw Errno::intr;  // a whole memory takes a minute
    part = std::min<size_t>(size, sizeof bytes);
    if (getentropy(bytes, part)) throw from_errno(errno);
    memcpy(at, bytes, part);
  }
}

// Both ways to give memory back leave zeros, which take no room until the guest writes there.

void discard(Call& call, uint32_t address, uint32_t size) {
  if (address % guest_page || size % guest_page) throw Errno::inval;
  // mmap() refuses a length of zero, which is no error here.
  if (!size) return;
  constexpr int access = PROT_READ | PROT_WRITE, kind = MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED;
  // MAP_FIXED replaces whatever is mapped at the address, so the range must have passed the check
  // in at() before.
  if (mmap(call.memory.at(address, size), size, access, kind, -1, 0) == MAP_FAILED) throw from_errno(errno);
}

// Returns 1 if the range now reads as zeros and 0 if it was left alone. Shared memory is left
// alone before the range is even looked at.
uint32_t discard_range(Call& call, uint32_t address, uint32_t size, const char* name, bool lenient) {
  constexpr uint32_t unit = 4096;
  if (!call.memory || call.memory.shared()) return 0;
  const uint64_t all = call.memory.size();
  // Added in 64 bits: 0xfffff000 + 0x2000 would wrap to 0x1000 in 32 and seem to lie inside.
  const bool inside = uint64_t(address) + size <= all;
  if (inside && size && address % unit == 0 && size % unit == 0) {
    uint8_t* at = call.memory.at(address, size);
    // With host pages of 16 KiB, madvise() refuses a range that starts at 4096. The guest then
    // gets its zeros from memset(), though no memory is freed.
    if (madvise(at, size, MADV_DONTNEED)) memset(at, 0, size);  // the host's own pages may be larger
    return 1;
  }
  // Leniency covers only an empty or unaligned range. One that reaches outside the memory throws
  // for both callers.
  if (inside && lenient) return 0;
  throw Error(std::string(name) + ": bad range " + std::to_string(address) + "+" + std::to_string(size) +
              " (memory " + std::to_string(all) + ")");
}

uint32_t kivo_discard(Call& call, uint32_t address, uint32_t size) {
  return discard_range(call, address, size, "kivo.discard", false);
}
uint32_t revid_discard(Call& call, uint32_t address, uint32_t size) {
  return discard_range(call, address, size, "revid_host.discard_pages", true);
}

// A thrown Errno reaches the guest as a positive number through `answers` but as a negative one
// through `values`, whose functions may return a result of their own, such as a descriptor's
// number.
constexpr Import functions[] = {
    {"wasi_snapshot_preview1", "sched_yield", answers<sched_yield>},
    {"wasi_snapshot_preview1", "random_get", answers<random_get>},
    {"wasi_snapshot_preview1", "proc_raise", answers<proc_raise>},
    {"vidizud_os", "pipe", values<pipe>},
    {"vidizud_os", "gethostname", values<gethostname>},
    {"vidizud_os", "dup", values<dup>},
    {"vidizud_os", "getpid", values<getpid>},
    {"vidizud_os", "discard", values<discard>},
    {"vidizud_os", "getifaddrs", values<getifaddrs>},
    {"vidizud_os", "path_mode", values<path_mode>},
    {"vidizud_os", "chmod", values<chmod>},
    {"vidizud_os", "forker", values<forker>},
    {"vidizud_os", "forker_write", values<forker_write>},
    {"vidizud_os", "signal_fd", silent<signal_fd>},
    {"kivo", "discard", plain<kivo_discard>},
    {"revid_host", "discard_pages", plain<revid_discard>},
};

}  // namespace

const Imports process_functions = functions;

}  // namespace kivo::host
