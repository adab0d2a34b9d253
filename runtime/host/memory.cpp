/*
 * Copies between guest memory and the host, and turns a guest's iovecs into ones for the system.
 * Unshared memory is handed over in place; for shared memory, Buffers puts one host buffer in
 * between, copying before a write and after a read.
 */
#include "runtime/host/memory.h"

#include <algorithm>
#include <climits>

namespace kivo::host {

Memory::Memory(const engine::Memory& memory)
    : memory_(memory), data_(memory.data()), size_(memory.size()), shared_(memory.shared()) {}

// Also refreshes the cached size, which is how check() notices that the memory has grown.
uint64_t Memory::size() { return size_ = memory_->size(); }

std::string Memory::read_bytes(uint32_t address, uint32_t size) {
  check(address, size);
  return {reinterpret_cast<const char*>(data_) + address, size};
}

void Memory::write_bytes(uint32_t address, std::string_view bytes) {
  check(address, bytes.size());
  std::memcpy(data_ + address, bytes.data(), bytes.size());
}

Buffers::Buffers(Memory& memory, uint32_t array, uint32_t count) : shared_(memory.shared()), count_(count) {
  // Checks the whole array first, so that the 32-bit sums in the loop cannot wrap. The count is
  // widened before it is multiplied.
  memory.check(array, uint64_t(count) * 8, 4);
  if (count > most) throw Errno::inval;
  for (uint32_t i = 0; i < count; ++i) {
    // Each length is read once and then both checked and kept, as another thread might change it
    // in between.
    uint32_t size = memory.read<uint32_t>(array + 8 * i + 4);
    places_[i] = {memory.at(memory.read<uint32_t>(array + 8 * i), size), size};
    size_ += size;
  }
}

Buffers::Buffers(Memory& memory, Range range) : shared_(memory.shared()), count_(1), size_(range.size) {
  places_[0] = {memory.at(range.address, range.size), range.size};
}

std::span<const iovec> Buffers::to_fill() {
  if (!shared_) return {places_, count_};
  return use_host_buffer();
}

// Spreads the bytes over the places in order. With places of 10 and 20 bytes and a size of 15, the
// first gets 10 and the second 5.
void Buffers::filled(size_t size) {
  if (!shared_) return;
  const char* from = static_cast<const char*>(host_place_.iov_base);
  for (size_t i = 0; i < count_ && size; ++i) {
    size_t part = std::min(size, places_[i].iov_len);
    std::memcpy(places_[i].iov_base, from, part);
    from += part;
    size -= part;
  }
}

std::span<const iovec> Buffers::to_write() {
  if (!shared_) return {places_, count_};
  auto place = use_host_buffer();
  char* to = static_cast<char*>(host_place_.iov_base);
  size_t room = host_place_.iov_len;
  for (size_t i = 0; i < count_ && room; ++i) {
    // Stops at the room of the host buffer: of three places with 600000 bytes each, the second
    // gives 448576 and the third nothing.
    size_t part = std::min(room, places_[i].iov_len);
    std::memcpy(to, places_[i].iov_base, part);
    to += part;
    room -= part;
  }
  return place;
}

// Small ones, which are by far the most, take turns in one that the thread keeps.
std::span<const iovec> Buffers::use_host_buffer() {
  // Shared by all Buffers of this thread, so a small read must reach filled() before another one
  // begins.
  static thread_local char kept[16384];
  const size_t size = std::min(size_, most_shared_bytes);
  if (size > sizeof kept) large_.resize(size);
  host_place_ = {size > sizeof kept ? large_.data() : kept, size};
  return {&host_place_, 1};
}

}  // namespace kivo::host
