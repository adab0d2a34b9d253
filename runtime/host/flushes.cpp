#include "runtime/host/flushes.h"

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>

#include "common/mutex.h"
#include "runtime/host/errors.h"

namespace kivo::host {
namespace {

std::atomic<uint64_t> all_changes = 0;
Mutex lock;
Flushes flushes GUARDED_BY(lock);

}  // namespace

Flushes::Need Flushes::next(uint64_t changes, dev_t device) {
  if (!continues(changes, device)) {
    in_a_row_ = 0;
    done_ = false;
    changes_ = changes;
    device_ = device;
  }
  if (done_) return Need::nothing;
  return ++in_a_row_ > many && !failed_ ? Need::everything : Need::file;
}

void Flushes::tried(uint64_t changes, dev_t device, bool done) {
  if (!done) failed_ = true;
  if (done && continues(changes, device)) done_ = true;
}

// Counted when it's made: whoever wants it on the disk asks later, and finds another number than a flush that
// may have come too early for it.
void file_changed() { ++all_changes; }

void flush_file(int file) {
  struct stat status;
  if (fstat(file, &status)) throw from_errno(errno);
  const uint64_t changes = all_changes;
  Flushes::Need need;
  {
    Lock guard(lock);
    need = flushes.next(changes, status.st_dev);
  }
  if (need == Flushes::Need::nothing) return;
  if (need == Flushes::Need::everything) {
    const bool done = syncfs(file) == 0;
    Lock guard(lock);
    flushes.tried(changes, status.st_dev, done);
    if (done) return;
  }
  while (fsync(file))
    if (errno != EINTR) throw from_errno(errno);
}

}  // namespace kivo::host
