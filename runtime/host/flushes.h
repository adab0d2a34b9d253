// Flushes of files. A database does thousands in a row before it recovers from a crash, and each takes the
// disk's time though there is nothing to write: minutes, on a slow one. So after many without a change in
// between, a single flush of the whole file system stands for all that follow.
#pragma once

#include <sys/types.h>

#include <cstdint>

namespace kivo::host {

// To be called after each change of a file's content, and after its creation, by whoever makes it.
void file_changed();

// Returns when the file's content is on the disk. Throws Errno.
void flush_file(int file);

// How it's decided: `changes` is the number of changes so far.
class Flushes {
 public:
  enum class Need { file, everything, nothing };
  Need next(uint64_t changes, dev_t device);

  // Whether everything is on the disk that had been changed when next() was asked. If not, each file has to
  // tell by itself from then on: the system tells only once that something was lost, and not of which.
  void tried(uint64_t changes, dev_t device, bool done);

 private:
  static constexpr int many = 100;
  bool continues(uint64_t changes, dev_t device) const { return changes == changes_ && device == device_; }

  uint64_t changes_ = 0;
  dev_t device_ = 0;
  int in_a_row_ = 0;
  bool done_ = false, failed_ = false;
};

}  // namespace kivo::host
