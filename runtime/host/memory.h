// Guest memory, as the host functions of one guest thread see it. Every address and
// length comes from the guest and is checked first: what lies outside throws
// Errno::fault, and after that a misaligned address Errno::inval.
#pragma once

#include <sys/uio.h>

#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/engine/engine.h"
#include "runtime/host/errors.h"

namespace kivo::host {

class Memory {
 public:
  Memory() = default;
  explicit Memory(const engine::Memory& memory);

  explicit operator bool() const { return data_; }  // some guests have no memory

  // Other threads may change a shared memory at any time: read each value once, and
  // give the system no pointer into it.
  bool shared() const { return shared_; }

  uint64_t size();  // at this moment

  void check(uint32_t address, uint64_t size, uint32_t alignment = 1) {
    if (address + size > size_ && address + size > this->size()) throw Errno::fault;
    if (address % alignment) throw Errno::inval;
  }

  // Little-endian numbers, aligned to their size.
  template <class T>
  T read(uint32_t address) {
    check(address, sizeof(T), alignof(T));
    T value;
    std::memcpy(&value, data_ + address, sizeof(T));
    return value;
  }
  template <class T>
  void write(uint32_t address, T value) {
    check(address, sizeof(T), alignof(T));
    std::memcpy(data_ + address, &value, sizeof(T));
  }

  std::string read_bytes(uint32_t address, uint32_t size);
  void write_bytes(uint32_t address, std::string_view bytes);

  // Where the guest's bytes lie in the host: good for as long as the guest lives.
  uint8_t* at(uint32_t address, uint64_t size) {
    check(address, size);
    return data_ + address;
  }

 private:
  std::optional<engine::Memory> memory_;
  uint8_t* data_ = nullptr;
  uint64_t size_ = 0;  // when last asked
  bool shared_ = false;
};

// The places that a guest names in an array of iovecs, for one read or write.
//
//   Buffers buffers(call.memory, iovs, count);
//   size_t done = descriptor.read(call, buffers.to_fill());
//   buffers.filled(done);
//
// The system works on the guest's own places. Those in a shared memory are stood for
// by one buffer of the host, of 1 MiB at most, so one call moves no more than that.
class Buffers {
 public:
  static constexpr size_t most = 1024, most_shared_bytes = 1 << 20;

  Buffers(Memory& memory, uint32_t array, uint32_t count);

  // For a call that names a single place.
  struct Range {
    uint32_t address, size;
  };
  Buffers(Memory& memory, Range range);

  std::span<const iovec> to_fill();
  void filled(size_t size);  // hands over the first `size` bytes

  std::span<const iovec> to_write();

 private:
  std::span<const iovec> use_host_buffer();

  bool shared_;
  size_t count_, size_ = 0;
  iovec places_[most];
  iovec host_place_;
  std::string large_;  // what it leads to, if it has to be large
};

}  // namespace kivo::host
