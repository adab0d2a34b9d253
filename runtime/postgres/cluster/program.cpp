#include "runtime/postgres/cluster/program.h"

#include <sys/mman.h>

#include <algorithm>

#include "common/error.h"
#include "common/files.h"
#include "runtime/postgres/cluster/pages.h"

namespace kivo::cluster {
namespace {

// What the linker noted: sections of a kind, a size and that many bytes.
class Note {
 public:
  explicit Note(std::span<const uint8_t> bytes) : rest_(bytes) {}
  bool empty() const { return rest_.empty(); }

  uint32_t number() {
    uint64_t read = 0;
    for (int shift = 0; shift < 35 && !empty(); shift += 7) {
      const uint8_t part = rest_[0];
      rest_ = rest_.subspan(1);
      read |= uint64_t(part & 0x7f) << shift;
      if (part < 0x80) return uint32_t(read);
    }
    throw Error("dylink.0 is damaged");
  }
  Note take(uint32_t size) {
    if (size > rest_.size()) throw Error("dylink.0 is cut short");
    Note taken(rest_.first(size));
    rest_ = rest_.subspan(size);
    return taken;
  }

 private:
  std::span<const uint8_t> rest_;
};

}  // namespace

Program::Program(engine::Module given) : module(std::move(given)) {
  enum { sizes = 1, libraries = 2 };
  Note note(module.custom_section("dylink.0"));
  if (note.empty()) throw Error("it can't lie anywhere in a memory: there is no dylink.0");
  while (!note.empty()) {
    const uint32_t kind = note.number();
    Note section = note.take(note.number());
    if (kind == sizes) {
      data_size = section.number();
      const uint32_t alignment = section.number();
      elements = section.number();
      if (alignment > 16 || section.number() > 0) throw Error("its alignment is more than a place has");
    } else if (kind == libraries && section.number() > 0) {
      throw Error("it needs libraries of its own");
    }
  }
  const auto mark = module.custom_section("kivo.ext_abi");
  interface.assign(mark.begin(), mark.end());
}

void InitialData::keep(const uint8_t* place, size_t size) {
  // What is zero at the end is so in new memory, too.
  while (size &&
         std::all_of(place + (size - 1) / 4096 * 4096, place + size, [](uint8_t byte) { return !byte; }))
    size = (size - 1) / 4096 * 4096;
  std::lock_guard guard(lock_);
  if (copy_) return;
  Fd copy(memfd_create("program data", MFD_CLOEXEC));
  if (!copy) throw Error::system("cannot keep a program's data");
  files::write(copy, {reinterpret_cast<const char*>(place), size});
  copy_ = std::move(copy);
  size_ = size;
}

bool InitialData::lay(uint8_t* place) const {
  {
    std::lock_guard guard(lock_);
    if (!copy_) return false;
  }
  // From here on it stays as it is.
  constexpr int access = PROT_READ | PROT_WRITE, kind = MAP_PRIVATE | MAP_FIXED;
  if (size_ && mmap(place, size_, access, kind, copy_.get(), 0) == MAP_FAILED)
    throw Error::system("cannot lay down a program's data");
  return true;
}

}  // namespace kivo::cluster
