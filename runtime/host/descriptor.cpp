/*
 * Keeps a guest's descriptors in a vector indexed by number, under one mutex. Lookups go through
 * slot(), which throws for a number that is not open. Descriptors that lose their place are moved
 * into a local declared before the lock, so their destructors run after it is released.
 */
#include "runtime/host/descriptor.h"

#include <utility>

#include "common/mutex.h"

namespace kivo::host {

DescriptorTable::DescriptorTable(const DescriptorTable& other) {
  Lock lock(other.lock_);
  slots_ = other.slots_;
}

// Holds the two locks one after the other, never together, so tables assigned to each other cannot
// deadlock and self-assignment works.
DescriptorTable& DescriptorTable::operator=(const DescriptorTable& other) {
  std::vector<std::shared_ptr<Descriptor>> slots;  // then the former ones, which go after the lock
  {
    Lock lock(other.lock_);
    slots = other.slots_;
  }
  Lock lock(lock_);
  slots_.swap(slots);
  return *this;
}

uint32_t DescriptorTable::insert(std::shared_ptr<Descriptor> descriptor) {
  Lock lock(lock_);
  // In an empty table the search starts past the end, so the first three inserts append 0, 1 and
  // 2. Later ones fill gaps from 3 on.
  size_t number = 3;
  while (number < slots_.size() && slots_[number]) ++number;
  if (number >= slots_.size()) {
    number = slots_.size();
    slots_.emplace_back();
  }
  slots_[number] = std::move(descriptor);
  return uint32_t(number);
}

std::shared_ptr<Descriptor> DescriptorTable::get(uint32_t number) {
  Lock lock(lock_);
  return slot(number);
}

uint32_t DescriptorTable::duplicate(uint32_t number) { return insert(get(number)); }

void DescriptorTable::close(uint32_t number) {
  std::shared_ptr<Descriptor> closed;  // goes after the lock
  Lock lock(lock_);
  closed = std::exchange(slot(number), nullptr);
}

void DescriptorTable::renumber(uint32_t from, uint32_t to) {
  std::shared_ptr<Descriptor> closed;
  Lock lock(lock_);
  // Both numbers must be open; otherwise this throws before anything has changed.
  auto &source = slot(from), &target = slot(to);
  if (from != to) closed = std::exchange(target, std::exchange(source, nullptr));
}

void DescriptorTable::replace(uint32_t number, const std::shared_ptr<Descriptor>& expected,
                              std::shared_ptr<Descriptor> next) {
  std::shared_ptr<Descriptor> closed;
  Lock lock(lock_);
  auto& current = slot(number);
  if (current != expected) throw Errno::badf;
  closed = std::exchange(current, std::move(next));
}

std::shared_ptr<Descriptor>& DescriptorTable::slot(uint32_t number) {
  if (number >= slots_.size() || !slots_[number]) throw Errno::badf;
  return slots_[number];
}

}  // namespace kivo::host
