// Bytes that go through several hands, a piece at a time: packed, encrypted, written.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string_view>
#include <utility>

#include "common/fd.h"

namespace kivo::backups {

class Sink {
 public:
  virtual ~Sink() = default;
  virtual void write(std::string_view bytes) = 0;
  virtual void finish() {}  // after the last byte; passes it on
};

class Source {
 public:
  virtual ~Source() = default;
  virtual std::size_t read(char* bytes, std::size_t most) = 0;  // 0 at the end
};

// Throws unless the file's disk has room for so many bytes more, and some to spare: the databases that run
// need it, too.
void require_room(const Fd& file, std::uint64_t bytes);

// Has the disk keep up with whoever writes much. Else the end of that takes seconds, for which everybody
// waits who keeps something of his own.
class Flushing {
 public:
  explicit Flushing(const Fd& on_disk) : on_disk_(on_disk) {}  // any file or folder there
  void wrote(std::uint64_t bytes);

 private:
  const Fd& on_disk_;
  std::uint64_t waiting_ = 0;
};

// Called before each piece of a backup's file. Throws when the work is to end early.
using Check = std::function<void()>;
inline void go_on() {}

// Writes to a file, up to a limit.
class FileSink : public Sink {
 public:
  FileSink(const Fd& file, std::uint64_t most, Check check = go_on)
      : file_(file), most_(most), left_(most), check_(std::move(check)), flushing_(file) {}
  void write(std::string_view bytes) override;

 private:
  const Fd& file_;
  const std::uint64_t most_;
  std::uint64_t left_;
  const Check check_;
  Flushing flushing_;
};

class FileSource : public Source {
 public:
  explicit FileSource(const Fd& file, Check check = go_on) : file_(file), check_(std::move(check)) {}
  std::size_t read(char* bytes, std::size_t most) override;

 private:
  const Fd& file_;
  const Check check_;
};

}  // namespace kivo::backups
