/*
 * Brings side modules into a running process. Libraries reads, checks and compiles a module once
 * for each path; LoadedLibraries then gives it pages and function table elements, binds its
 * imports to the server or to libraries opened before, and runs its constructors. A library's own
 * addresses are known only after it is instantiated, so the globals through which it finds symbols
 * begin at 0 and are filled in afterwards. close_all() clears the data but keeps each library in
 * its place, and a later open() lays the data anew.
 */
#include "runtime/postgres/cluster/libraries.h"

#include <algorithm>

#include "common/error.h"
#include "runtime/host/quoted.h"

namespace kivo::cluster {
namespace {

constexpr uint64_t most_bytes = 128 << 20;

std::string read(host::Descriptor& file) {
  // The size is fixed here: bytes that are added later are not read, and a file that has become
  // shorter ends as "cut short".
  const host::FileStatus status = file.status();
  if (status.type != host::FileType::regular_file) throw Error("not a regular file");
  if (status.size > most_bytes)
    throw Error(std::to_string(status.size) + " bytes is more than a side module may have");
  std::string content(status.size, '\0');
  for (size_t done = 0; done < content.size();) {
    const iovec rest{content.data() + done, content.size() - done};
    const size_t more = file.read_at({&rest, 1}, done);
    if (!more) throw Error("cut short");
    done += more;
  }
  return content;
}

// Gives the index of the first new element: a table of 100 that grows by 3 gives 100.
uint32_t grow(const engine::Table& table, uint32_t count) try {
  return table.grow(count);
} catch (const Error& error) {
  throw LinkError("cannot grow the function table by " + std::to_string(count) + ": " + error.what());
}

// Each library carries the mark of the server that it was built for.
void check_mark(const std::string& mark, const std::string& server) {
  const std::string section = "kivo.ext_abi";
  if (mark.empty()) throw Error("extension has no " + section + " section");
  if (mark.size() != 16 || mark.find_first_not_of("0123456789abcdef") != mark.npos)
    throw Error("the section " + section + ": " + host::in_quotes(mark) + " is not 16 lowercase hex digits");
  if (server.empty()) throw Error("this postgres.wasm has no extension ABI (" + section + ")");
  if (mark != server)
    throw Error("extension ABI mismatch: built for " + mark + ", this postgres.wasm is " + server);
}

// Its data would lie where no thread looks for it.
void refuse_thread_local_data(const Program& program) {
  if (!program.no_library.empty()) throw Error(program.no_library);
  auto refuse = [](const std::string& how, const std::string& name) {
    for (const char* known : {"__tls_base", "__tls_size", "__tls_align", "__wasm_init_tls"})
      if (name == known) throw Error(how + name + ": thread-local data is not supported");
  };
  for (const auto& [module, name, type] : program.module.imports())
    refuse("it imports " + module + ".", name);
  for (const auto& [name, type] : program.module.exports()) refuse("it exports ", name);
}

}  // namespace

std::shared_ptr<Program> Libraries::get(const std::string& path, const Program& server) {
  if (!path.starts_with(path_ + "/")) throw LinkError(path + ": side modules are only loaded from " + path_);
  Known* known;
  {
    // This lock covers only the lookup. Compiling holds the lock of the entry alone, so callers
    // with the same path wait for the result while other paths go on. The entry is used after
    // lock_ is released, so known_ must keep it in place.
    Lock guard(lock_);
    known = &known_[path];
  }
  Lock guard(known->lock);
  // After a failure the entry stays empty, so the next call tries again.
  if (!known->program) try {
      known->program = compile(path.substr(path_.size() + 1), server);
    } catch (const Error& error) {
      throw LinkError(path + ": " + error.what());
    }
  return known->program;
}

std::shared_ptr<Program> Libraries::compile(const std::string& name, const Program& server) const {
  std::string content;
  try {
    content = read(*directory_->open(name, {.follow = true, .read = true}));
  } catch (host::Errno error) {
    throw Error(text(error));
  }
  if (!content.starts_with(std::string_view("\0asm\1\0\0\0", 8))) throw Error("not a WebAssembly module");
  // The name begins after 8 bytes of header, the section's number, its size in 1 to 5 bytes and
  // one byte of length: at 11 to 15. If it is nowhere, npos is greater too.
  if (content.find("dylink.0") > 15) throw Error("not a side module: its first section is not dylink.0");
  const std::span bytes(reinterpret_cast<const uint8_t*>(content.data()), content.size());
  auto program = std::make_shared<Program>(engine::Module::compile(bytes, server.module.settings(), cache_));
  check_mark(program->interface, server.interface);
  refuse_thread_local_data(*program);
  return program;
}

int LoadedLibraries::open(Libraries& libraries, const std::string& given) {
  if (!given.starts_with('/')) throw LinkError(given + ": not an absolute path");
  // Two spellings of a path must give one entry, and Libraries compares only the beginning:
  // /lib/../etc/x has to arrive there as /etc/x.
  const std::string path = std::filesystem::path(given).lexically_normal();
  auto found =
      std::find_if(loaded_.begin(), loaded_.end(), [&](const Loaded& one) { return one.path == path; });
  if (found == loaded_.end()) {
    load(libraries.get(path, server_.program()), path);
    found = loaded_.end() - 1;
  } else if (!found->open) {
    // Its instance and addresses are still there from before close_all(); only the data has to be
    // laid again.
    found->placed.lay_data(ground_);
  }
  const int number = int(found - loaded_.begin()) + 1;
  // Marked before the constructors run, so one that opens this library again gets the number and
  // does not run them twice.
  if (std::exchange(found->open, true)) return number;
  const Placed placed = found->placed;  // its constructors may load others
  // Relocations write addresses into the data, which the constructors may already use.
  placed.run_if_present("__wasm_apply_data_relocs");
  placed.run_if_present("__wasm_call_ctors");
  return number;
}

uint32_t LoadedLibraries::find(int number, const std::string& name) {
  if (number < 1 || size_t(number) > loaded_.size() || !loaded_[number - 1].open)
    throw LinkError("invalid library handle " + std::to_string(number));
  const Loaded& library = loaded_[number - 1];
  auto found = name.starts_with("__wasm_") ? std::nullopt : value(library.placed, name);
  if (!found) throw LinkError(library.path + ": undefined symbol: " + name);
  return *found;
}

bool LoadedLibraries::close_all() {
  bool cleared = !entangled_;
  for (Loaded& library : loaded_) {
    if (!std::exchange(library.open, false) || !library.placed.program().data_size) continue;
    // With &= and not &&, the rest are cleared even after one has failed.
    cleared &= pages_.clear(library.placed.data, whole_pages(library.placed.program().data_size));
  }
  return cleared;
}

void LoadedLibraries::load(std::shared_ptr<Program> program, const std::string& path) {
  const uint32_t size = program->data_size, data = size ? pages_.take(size, owner_) : 0;
  try {
    Placed placed(program, data, grow(ground_.table, program->elements));
    engine::Linker imports;
    std::vector<std::pair<std::string, engine::Global>> addresses;  // known only when the library is there
    // Collected rather than thrown at once, so that one message names them all; each part brings
    // its separator, and substr(2) drops the first.
    std::string problems, missing;
    for (const auto& [module, name, type] : program->module.imports()) {
      auto* function = std::get_if<engine::FunctionType>(&type);
      if (module == "GOT.mem" || module == "GOT.func") {
        addresses.emplace_back(name, ground_.store.new_global({engine::Type::i32, true}, 0));
        imports.define(module, name, addresses.back().second);
      } else if (module != "env") {
        problems += "; it imports " + module + "." + name + ", which a side module cannot";
      } else if (auto offer = find_offer(name)) {
        auto* other = std::get_if<engine::Function>(&offer->what);
        if (function && other && other->type() != *function)
          problems += "; env." + name + " is " + engine::text(*function) + " here and " +
                      engine::text(other->type()) + " in the server";
        imports.define(module, name, offer->what);
      } else if (function && program->optional.contains(name)) {
        // A weak function may be absent: the library loads, and only a call to it fails.
        imports.define(
            module, name,
            ground_.store.new_missing_function(*function, "call to unresolved weak import env." + name));
      } else if (function || std::holds_alternative<engine::TagType>(type)) {
        missing += ", " + name;
      }
    }
    if (problems.empty() && missing.empty()) {
      placed.instantiate(ground_, std::move(imports));
      for (auto& [name, global] : addresses) {
        // The library's own symbol comes first, then the server's, then an open library's. A weak
        // one found nowhere keeps 0, the null address.
        auto address = value(placed, name);
        if (auto offer = address ? std::nullopt : find_offer(name)) address = value(offer->from, name);
        if (address)
          global.set(*address);
        else if (!program->optional.contains(name))
          missing += ", " + name;
      }
    }
    if (!missing.empty()) {
      const bool several = missing.find(',', 1) != missing.npos;
      problems += (several ? "; undefined symbols: " : "; undefined symbol: ") + missing.substr(2);
    }
    if (!problems.empty()) throw LinkError(path + ": " + problems.substr(2));
    loaded_.push_back({path, std::move(placed)});
  } catch (...) {
    // A function table cannot shrink, so only the pages go back.
    if (size) pages_.give_back(data, whole_pages(size), owner_);
    throw;
  }
}

std::optional<LoadedLibraries::Offer> LoadedLibraries::find_offer(const std::string& name) {
  for (const std::string& known : {"__wrap_" + name, name})
    if (auto found = server_.find(known)) return Offer{server_, *found};
  for (const Loaded& other : loaded_) {
    auto found = other.open ? other.placed.find(name) : std::nullopt;
    if (!found) continue;
    // With this set close_all() gives false, for one library is now bound to what another has.
    entangled_ = true;
    return Offer{other.placed, *found};
  }
  return {};
}

std::optional<uint32_t> LoadedLibraries::value(const Placed& of, const std::string& name) {
  auto found = of.find(name);
  if (!found) return {};
  // An exported variable counts from the start of the library's data: 16 in data at 327680 is
  // 327696.
  if (auto* variable = std::get_if<engine::Global>(&*found)) return uint32_t(variable->get()) + of.data;
  auto* function = std::get_if<engine::Function>(&*found);
  if (!function) return {};
  // Each function has one place, or programs would take it for several.
  if (auto element = of.program().module.element(name)) return of.elements + *element;
  // It is not among the library's own elements, so it gets a new one at the end of the table,
  // once: with 200 there it is number 200, and later requests find that in added_.
  auto [place, added] = added_.try_emplace({&of.program(), name});
  if (added) {
    place->second = grow(ground_.table, 1);
    ground_.table.set(place->second, *function);
  }
  return place->second;
}

}  // namespace kivo::cluster
