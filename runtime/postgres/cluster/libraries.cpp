#include "runtime/postgres/cluster/libraries.h"

#include <algorithm>

#include "common/error.h"

namespace kivo::cluster {
namespace {

constexpr uint64_t most_bytes = 128 << 20;

std::string read(host::Descriptor& file) {
  const host::FileStatus status = file.status();
  if (status.type != host::FileType::regular_file) throw Error("not a regular file");
  if (status.size > most_bytes) throw Error("larger than a library may be");
  std::string content(status.size, '\0');
  for (size_t done = 0; done < content.size();) {
    const iovec rest{content.data() + done, content.size() - done};
    const size_t more = file.read_at({&rest, 1}, done);
    if (!more) throw Error("cut short");
    done += more;
  }
  return content;
}

}  // namespace

std::shared_ptr<Program> Libraries::get(const std::string& path, const Program& server) {
  if (!path.starts_with(path_ + "/")) throw LinkError(path + ": libraries are loaded only from " + path_);
  Known* known;
  {
    std::lock_guard guard(lock_);
    known = &known_[path];
  }
  std::lock_guard guard(known->lock);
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
    throw Error("cannot be read (" + std::to_string(int(error)) + ")");
  }
  const std::span bytes(reinterpret_cast<const uint8_t*>(content.data()), content.size());
  auto program = std::make_shared<Program>(engine::Module::compile(bytes, server.module.settings(), cache_));
  if (program->interface.empty() || program->interface != server.interface)
    throw Error("built for another server");
  return program;
}

int LoadedLibraries::open(Libraries& libraries, const std::string& path) {
  auto found =
      std::find_if(loaded_.begin(), loaded_.end(), [&](const Loaded& one) { return one.path == path; });
  if (found == loaded_.end()) {
    load(libraries.get(path, server_.program()), path);
    found = loaded_.end() - 1;
  } else if (!found->open) {
    found->placed.lay_data(ground_);
  }
  const int number = int(found - loaded_.begin()) + 1;
  if (std::exchange(found->open, true)) return number;
  const Placed placed = found->placed;  // its constructors may load others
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
  bool cleared = true;
  for (Loaded& library : loaded_) {
    if (!std::exchange(library.open, false) || !library.placed.program().data_size) continue;
    cleared &= pages_.clear(library.placed.data, whole_pages(library.placed.program().data_size));
  }
  return cleared;
}

void LoadedLibraries::load(std::shared_ptr<Program> program, const std::string& path) {
  const uint32_t size = program->data_size;
  const uint32_t data = size ? pages_.take(size, owner_) : 0,
                 elements = ground_.table.grow(program->elements);
  try {
    Placed placed(program, data, elements);
    engine::Linker imports;
    std::vector<std::pair<std::string, engine::Global>> addresses;  // known only when the library is there
    std::string missing;
    for (const auto& [module, name, type] : program->module.imports()) {
      if (module == "GOT.mem" || module == "GOT.func") {
        addresses.emplace_back(name, ground_.store.new_global({engine::Type::i32, true}, 0));
        imports.define(module, name, addresses.back().second);
      } else if (auto offered = server_.find(name); offered && module == "env") {
        imports.define(module, name, *offered);
      } else if (module != "env" || std::holds_alternative<engine::FunctionType>(type) ||
                 std::holds_alternative<engine::TagType>(type)) {
        missing += " " + name;
      }
    }
    if (missing.empty()) {
      placed.instantiate(ground_, std::move(imports));
      for (auto& [name, global] : addresses) {
        auto address = value(placed, name);
        if (!address) address = value(server_, name);
        if (address)
          global.set(*address);
        else
          missing += " " + name;
      }
    }
    if (!missing.empty()) throw LinkError(path + ": undefined symbols:" + missing);
    loaded_.push_back({path, std::move(placed)});
  } catch (...) {
    if (size) pages_.give_back(data, whole_pages(size), owner_);
    throw;
  }
}

std::optional<uint32_t> LoadedLibraries::value(const Placed& of, const std::string& name) {
  auto found = of.find(name);
  if (!found) return {};
  if (auto* variable = std::get_if<engine::Global>(&*found)) return uint32_t(variable->get()) + of.data;
  auto* function = std::get_if<engine::Function>(&*found);
  if (!function) return {};
  // Each function has one place, or programs would take it for several.
  if (auto element = of.program().module.element(name)) return of.elements + *element;
  auto [place, added] = added_.try_emplace({&of.program(), name});
  if (added) {
    place->second = ground_.table.grow(1);
    ground_.table.set(place->second, *function);
  }
  return place->second;
}

}  // namespace kivo::cluster
