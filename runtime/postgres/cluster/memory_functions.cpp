// Memory of a process's own, memory that processes share, and libraries.
#include <algorithm>

#include "common/text.h"
#include "runtime/postgres/cluster/cluster.h"

namespace kivo::cluster {

using host::Call, host::Errno, host::Import, host::answers, host::plain, host::values;

namespace {

// At 65536 bytes a page this is 1 GiB.
constexpr uint32_t most_pages = 16384;  // that one process may take

void map(Call& call, uint32_t size, uint32_t out) {
  Process& process = self(call);
  if (!size || size % page) throw Errno::inval;
  // Checked before any page is taken, so a bad `out` can't leave pages that the guest has no
  // address for and `mapped` doesn't count.
  call.memory.check(out, 4, 4);
  // Compared with what is left, so that no sum can overflow: with 16000 pages mapped, 384 more
  // pass and 385 fail.
  if (size / page > most_pages - process.mapped) throw Errno::nomem;
  // What the process has so far goes along as `has`: at 0, take() skips its test for leaving
  // enough to others.
  call.memory.write(out, process.cluster.pages().take(size, Pages::Owner(process.seat), process.mapped));
  process.mapped += size / page;
}

void unmap(Call& call, uint32_t address, uint32_t size) {
  Process& process = self(call);
  // Throws unless every page is this seat's, so a refused call never reaches the count below.
  process.cluster.pages().give_back(address, size, Pages::Owner(process.seat));
  process.mapped -= size / page;
}

int shmget(Call& call, int key, uint32_t size, uint32_t flags) {
  return self(call).cluster.segments().get(self(call).id, key, size, flags);
}

void shmat(Call& call, int id, uint32_t address, uint32_t out) {
  // Before attach(), or a bad `out` would leave a segment attached at an address the guest never
  // learns.
  call.memory.check(out, 4, 4);
  call.memory.write(out, self(call).cluster.segments().attach(self(call).id, id, address));
}

void shmdt(Call& call, uint32_t address) { self(call).cluster.segments().detach(self(call).id, address); }

void shmstat(Call& call, int id, uint32_t out) {
  const Segments::Status status = self(call).cluster.segments().status(id);
  // The struct goes out byte for byte, so its layout on the host is what the guest reads. A change
  // to its fields changes the interface.
  call.memory.check(out, sizeof status, 4);
  call.memory.write_bytes(out, {reinterpret_cast<const char*>(&status), sizeof status});
}

void shmrm(Call& call, int id) { self(call).cluster.segments().remove(id); }

int semget(Call& call, int key, int count, uint32_t flags) {
  return self(call).cluster.semaphores().get(key, count, flags);
}

void semrm(Call& call, int id) { self(call).cluster.semaphores().remove(id); }

// Runs `action`. Why it fails, the process can ask with error().
template <class Action>
auto try_library(Call& call, Errno failure, Action action) {
  Process& process = self(call);
  if (!process.cluster.libraries()) throw Errno::nosys;
  try {
    // A result leaves here at once. Errors other than LinkError and Errno pass through uncaught
    // and leave no text.
    return action(process.place->libraries());
  } catch (const LinkError& error) {
    process.library_problem = error.what();
  } catch (Errno error) {
    process.library_problem = "no memory for another library";
    throw error;
  }
  // Reached only after a LinkError, whose text is kept by now. The guest gets the caller's
  // `failure` as the code.
  throw failure;
}

int open(Call& call, uint32_t path, uint32_t size) {
  const std::string wanted = call.memory.read_bytes(path, size);
  if (!is_utf8(wanted)) throw Errno::ilseq;
  return try_library(call, Errno::inval, [&](LoadedLibraries& libraries) {
    return libraries.open(*self(call).cluster.libraries(), wanted);
  });
}

void sym(Call& call, int library, uint32_t name, uint32_t size, uint32_t out) {
  const std::string wanted = call.memory.read_bytes(name, size);
  call.memory.check(out, 4, 4);
  call.memory.write(out, try_library(call, Errno::noent, [&](LoadedLibraries& libraries) {
                      return libraries.find(library, wanted);
                    }));
}

uint32_t error(Call& call, uint32_t buffer, uint32_t size) {
  // Asking empties the text, and what doesn't fit is dropped: of 30 bytes with room for 20, the
  // guest gets 20, and the next call returns 0.
  const std::string problem = std::exchange(self(call).library_problem, "").substr(0, size);
  call.memory.write_bytes(buffer, problem);
  return uint32_t(problem.size());
}

// Functions with a result go through `values`, those without through `answers`. The strings are
// what guests import, so they must stay as they are.
constexpr Import functions[] = {
    {"kivo_mem", "map", answers<map>},      {"kivo_mem", "unmap", answers<unmap>},
    {"kivo_ipc", "shmget", values<shmget>}, {"kivo_ipc", "shmat", answers<shmat>},
    {"kivo_ipc", "shmdt", answers<shmdt>},  {"kivo_ipc", "shmstat", answers<shmstat>},
    {"kivo_ipc", "shmrm", answers<shmrm>},  {"kivo_ipc", "semget", values<semget>},
    {"kivo_ipc", "semrm", answers<semrm>},  {"kivo_dl", "open", values<open>},
    {"kivo_dl", "sym", answers<sym>},       {"kivo_dl", "error", values<error>},
};

}  // namespace

const host::Imports memory_functions = functions;

}  // namespace kivo::cluster
