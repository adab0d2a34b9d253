/*
 * Keeps the books on memory segments and semaphore sets that processes find by a key. A segment
 * passes through get, attach, detach and remove, and its pages go back only when it is both marked
 * as removed and attached by nobody, which free_if_unused checks after each step that can bring
 * this about. A semaphore set has no such wait: its id is the number of a cell in the shared
 * memory, and remove clears its cells at once. Each public method holds its class's lock
 * throughout, so the helpers find the maps at rest.
 */
#include "runtime/postgres/cluster/segments.h"

#include "runtime/host/errors.h"

namespace kivo::cluster {

using host::Errno;

namespace {

// For a key that something has already, and for one that nothing has.
void refuse_taken(uint32_t flags) {
  if ((flags & create) && (flags & exclusive)) throw Errno::exist;
}
void refuse_missing(int key, uint32_t flags) {
  if (key && !(flags & create)) throw Errno::noent;
}

}  // namespace

int Segments::get(int process, int key, uint32_t size, uint32_t flags) {
  Lock guard(lock_);
  for (const auto& [id, segment] : segments_) {
    // A removed segment stays in the map while someone is attached, so it is passed over here, and
    // its key can go to a new segment meanwhile.
    if (!key || segment.key != key || segment.removed) continue;
    refuse_taken(flags);
    // Asking for less than there is will do: a segment of 8192 bytes is found with 4096 or 0, but
    // not with 10000.
    if (segment.size < size) throw Errno::inval;
    return id;
  }
  refuse_missing(key, flags);
  if (!size) throw Errno::inval;
  const uint32_t address = pages_.take(size, Pages::segments);
  segments_.emplace(next_id_, Segment{key, address, size, process, process});
  return next_id_++;
}

uint32_t Segments::attach(int process, int id, uint32_t wanted) {
  Lock guard(lock_);
  Segment& segment = find(id)->second;
  if (wanted && wanted != segment.address) throw Errno::inval;
  segment.last_user = process;
  ++segment.attached[process];
  return segment.address;
}

void Segments::detach(int process, uint32_t address) {
  Lock guard(lock_);
  for (auto entry = segments_.begin(); entry != segments_.end(); ++entry) {
    auto& [id, segment] = *entry;
    auto attached = segment.attached.find(process);
    if (segment.address != address || attached == segment.attached.end()) continue;
    segment.last_user = process;
    // No count of 0 may stay behind, because free_if_unused takes an empty map to mean that nobody
    // is attached.
    if (!--attached->second) segment.attached.erase(attached);
    return free_if_unused(entry);
  }
  throw Errno::inval;
}

void Segments::detach_all(int process) {
  Lock guard(lock_);
  for (auto next = segments_.begin(); next != segments_.end();) {
    // Steps on before the entry may be erased, which would leave an iterator to it invalid.
    const auto entry = next++;
    if (entry->second.attached.erase(process)) free_if_unused(entry);
  }
}

void Segments::remove(int id) {
  Lock guard(lock_);
  const auto entry = find(id);
  entry->second.removed = true;
  free_if_unused(entry);
}

Segments::Status Segments::status(int id) {
  Lock guard(lock_);
  const Segment& segment = find(id)->second;
  uint32_t all = 0;
  for (auto [process, count] : segment.attached) all += count;
  return {segment.key, segment.size, segment.creator, segment.last_user, all};
}

Segments::Entry Segments::find(int id) {
  auto found = segments_.find(id);
  if (found == segments_.end()) throw Errno::inval;
  return found;
}

void Segments::free_if_unused(Entry entry) {
  const Segment& segment = entry->second;
  if (!segment.removed || !segment.attached.empty()) return;
  // Comes before the erase, which destroys what `segment` refers to.
  pages_.give_back(segment.address, whole_pages(segment.size), Pages::segments);
  segments_.erase(entry);
}

int Semaphores::get(int key, int count, uint32_t flags) {
  constexpr int first = first_cell / cell_size, end = end_of_cells / cell_size;
  Lock guard(lock_);
  for (const auto& [id, set] : sets_) {
    if (!key || set.key != key) continue;
    refuse_taken(flags);
    if (set.count < count) throw Errno::inval;
    return id;
  }
  refuse_missing(key, flags);
  if (count < 1) throw Errno::inval;
  if (count >= end - first) throw Errno::nospc;
  int id = first;  // the first gap that is large enough
  for (const auto& [other, set] : sets_) {
    // A set takes one cell more than it has semaphores. With 3 of them at id 10 it fills cells 10
    // to 13, so the next candidate is 14; if another set begins at 20, up to 5 fit between, as 14
    // + 1 + 5 = 20.
    if (id + 1 + count <= other) break;
    id = other + 1 + set.count;
  }
  if (id + 1 + count > end) throw Errno::nospc;
  clear(id, count);
  Word(*memory_, uint32_t(id) * cell_size).set(uint32_t(count));
  sets_.emplace(id, Set{key, count});
  return id;
}

void Semaphores::remove(int id) {
  Lock guard(lock_);
  auto found = sets_.find(id);
  if (found == sets_.end()) throw Errno::inval;
  clear(id, found->second.count);
  sets_.erase(found);
}

void Semaphores::clear(int id, int count) {
  for (uint32_t at = uint32_t(id) * cell_size, end = at + uint32_t(count + 1) * cell_size; at < end; at += 4)
    Word(*memory_, at).set(0);
}

}  // namespace kivo::cluster
