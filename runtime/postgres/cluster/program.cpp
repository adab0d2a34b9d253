/*
 * Reads what a module's dylink.0 section says about its needs, and keeps a program's initial data
 * for use in many places. The constructor cuts the section into subsections, each a Note of its
 * own, and throws an Error for what this host can't provide. InitialData stores the data once in a
 * file in memory; from then on lay() maps it wherever it is wanted, and until then it returns
 * false.
 */
#include "runtime/postgres/cluster/program.h"

#include <sys/mman.h>

#include <algorithm>

#include "common/error.h"
#include "common/files.h"
#include "common/text.h"
#include "runtime/postgres/cluster/pages.h"

namespace kivo::cluster {
namespace {

// What the linker noted: sections of a kind, a size and that many bytes.
class Note {
 public:
  explicit Note(std::span<const uint8_t> bytes) : rest_(bytes) {}
  bool empty() const { return rest_.empty(); }

  // Unsigned LEB128: seven bits a byte, lowest first, and a set high bit means that more follow.
  // The bytes 0x80 0x02 give 256. Five bytes can hold 35 bits, hence the wider type and the test
  // against UINT32_MAX.
  uint32_t number() {
    uint64_t read = 0;
    for (int shift = 0; shift < 35; shift += 7) {
      const uint8_t part = take(1).rest_[0];
      read |= uint64_t(part & 0x7f) << shift;
      if (part < 0x80 && read <= UINT32_MAX) return uint32_t(read);
    }
    throw Error("dylink.0 has a number that does not fit 32 bits");
  }
  std::string name() {
    const auto bytes = take(number()).rest_;
    std::string name(bytes.begin(), bytes.end());
    if (!is_utf8(name)) throw Error("dylink.0 has a name that is not UTF-8");
    return name;
  }
  // Every read comes through here, so none can pass the end of its own subsection.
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
  enum Kind { sizes = 1, libraries, exports, imports };
  enum Flag { weak = 1, thread_local_data = 0x100 };
  Note note(module.custom_section("dylink.0"));
  if (note.empty()) throw Error("it can't lie anywhere in a memory: there is no dylink.0");
  std::set<uint32_t> seen;
  while (!note.empty()) {
    const uint32_t kind = note.number();
    const std::string number = std::to_string(kind);
    Note section = note.take(note.number());
    if (kind < sizes || kind > imports)
      throw Error("dylink.0 has a subsection (" + number + ") this host does not know");
    if (!seen.insert(kind).second) throw Error("dylink.0 has subsection " + number + " twice");
    if (kind == sizes) {
      data_size = section.number();
      const uint32_t alignment = section.number();
      elements = section.number();
      // Alignments are exponents of two: 16 stands for 65536, one page. The second is the table's,
      // where only 0, no alignment, is accepted.
      if (alignment > 16 || section.number() > 0)
        throw Error("its alignment is more than the server can give");
    } else {
      std::string needed;
      for (uint32_t count = section.number(); count; --count) {
        // Declared in the order of the bytes: an import has its module's name first, then its own.
        const std::string from = kind == imports ? section.name() + "." : "", name = section.name();
        if (kind == libraries) needed += (needed.empty() ? "" : ", ") + name;
        const uint32_t flags = kind == libraries ? 0 : section.number();
        // Noted rather than thrown, so the module still becomes a Program. With several such
        // symbols, the last one is named.
        if (flags & thread_local_data)
          no_library = (kind == imports ? "it imports the thread-local symbol " + from
                                        : "it exports the thread-local symbol ") +
                       name;
        if (kind == imports && flags & weak) optional.insert(name);
      }
      // Thrown after the loop, so that the message lists all of them.
      if (!needed.empty()) throw Error("it needs the libraries " + needed + ", and a side module cannot");
    }
    if (!section.empty()) throw Error("dylink.0 subsection " + number + " has bytes left over");
  }
  if (!seen.contains(sizes)) throw Error("dylink.0 has no memory info");
  const auto mark = module.custom_section("kivo.ext_abi");
  interface.assign(mark.begin(), mark.end());
}

// Cuts zeros in steps of 4096: 10000 bytes whose last 1808 are zero shrink to 8192. If all are
// zero, the size becomes 0 and lay() maps nothing.
void InitialData::keep(const uint8_t* place, size_t size) {
  // What is zero at the end is so in new memory, too.
  while (size &&
         std::all_of(place + (size - 1) / 4096 * 4096, place + size, [](uint8_t byte) { return !byte; }))
    size = (size - 1) / 4096 * 4096;
  Lock guard(lock_);
  // The first copy stays, so a descriptor that lay() uses outside the lock is never closed by a
  // second one.
  if (copy_) return;
  Fd copy(memfd_create("program data", MFD_CLOEXEC));
  if (!copy) throw Error::system("cannot keep a program's data");
  files::write(copy, {reinterpret_cast<const char*>(place), size});
  // Only after the write has succeeded, so a failure leaves nothing kept and a later call can try
  // again.
  copy_ = std::move(copy);
  size_ = size;
}

bool InitialData::lay(uint8_t* place) const {
  int copy;  // which stays from now on
  size_t size;
  {
    Lock guard(lock_);
    if (!copy_) return false;
    copy = copy_.get();
    size = size_;
  }
  constexpr int access = PROT_READ | PROT_WRITE, kind = MAP_PRIVATE | MAP_FIXED;
  // Private, so what a process writes never reaches the copy. Nothing behind `size` is mapped,
  // which is why there must be zeros there already.
  if (size && mmap(place, size, access, kind, copy, 0) == MAP_FAILED)
    throw Error::system("cannot lay down a program's data");
  return true;
}

}  // namespace kivo::cluster
