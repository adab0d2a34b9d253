#include "runtime/compute/machine/emulator.h"

#include <algorithm>
#include <cstring>

#include "common/error.h"

namespace kivo::compute {
namespace {

using engine::HostFunction, engine::Type, engine::Word;

constexpr Type f64[] = {Type::f64}, i32[] = {Type::i32}, two[] = {Type::i32, Type::i32},
               three[] = {Type::i32, Type::i32, Type::i32};
constexpr const char* for_translations[] = {"zodudod_jit_read", "zodudod_jit_write", "zodudod_jit_interp",
                                            "zodudod_jit_fp3"};

double count(std::chrono::nanoseconds time) {
  return std::max(0.0, std::chrono::duration<double, std::milli>(time).count());
}

template <class Wanted>
const Wanted* import_of(const engine::Module& module, std::string_view name) {
  for (const engine::ImportType& import : module.imports())
    if (import.module == "env" && import.name == name) return std::get_if<Wanted>(&import.type);
  return nullptr;
}

engine::MemoryType memory_type(const engine::Module& module, std::uint32_t memory_mb) {
  const auto* wanted = import_of<engine::MemoryType>(module, "memory");
  if (!wanted || !wanted->shared) throw Error("the module must import a shared memory as env.memory");
  const std::uint64_t most =
      std::min<std::uint64_t>(wanted->pages.maximum.value_or(65536), std::uint64_t(memory_mb) * 16 + 16384);
  return {.pages = {.minimum = wanted->pages.minimum, .maximum = std::uint32_t(most)}, .shared = true};
}

}  // namespace

std::uint8_t* GuestMemory::at(std::uint32_t address, std::uint64_t bytes) const {
  if (address + bytes > size_ && address + bytes > size()) throw Panic{"guest pointer out of bounds"};
  return shared_->data() + address;
}

// ------------------------------------------------------------------- What the emulator imports

Word Emulator::microtick(void* host, const Word*) {
  return std::bit_cast<Word>(static_cast<Host*>(host)->emulator->milliseconds());
}
Word Emulator::wall_clock(void*, const Word*) {
  return std::bit_cast<Word>(count(std::chrono::system_clock::now().time_since_epoch()));
}
Word Emulator::notify(void* host, const Word*) {
  static_cast<Host*>(host)->notified = true;
  return 0;
}
Word Emulator::release(void*, const Word*) { return 0; }
Word Emulator::compile(void* host, const Word* parameters) {
  Emulator& self = *static_cast<Host*>(host)->emulator;
  const auto slot = std::uint32_t(parameters[0]), size = std::uint32_t(parameters[2]);
  const std::uint8_t* bytes = self.memory_.at(std::uint32_t(parameters[1]), size);
  self.translator_.submit(self.store_, slot, {bytes, bytes + size});
  return 1;
}

// ------------------------------------------------------------------- Instances

Emulator::Emulator(const engine::Module& module, std::uint32_t memory_mb, unsigned rotation_limit)
    : module_(module),
      rotation_limit_(rotation_limit),
      store_(machine_settings, &host_),
      memory_(memory_type(module, memory_mb)) {
  memory_.seen_by(store_);
  instance_.emplace(build());
}

// The first allocates the emulator's thread-local data; later ones go on with it, as with all its memory.
Emulator::Instance Emulator::build() {
  static constexpr HostFunction tick{{}, f64, microtick}, wall{{}, f64, wall_clock},
      notification{{}, {}, notify}, heap{two, {}, release}, translation{three, i32, compile};
  const auto* table_type = import_of<engine::TableType>(module_, "__indirect_function_table");
  const engine::Table table = store_.new_table(table_type ? *table_type : engine::TableType());
  engine::Linker linker;
  linker.define("env", "memory", memory_.shared());
  linker.define("env", "__indirect_function_table", table);
  linker.define("env", "microtick", &tick);
  linker.define("env", "wall_clock_ms", &wall);
  linker.define("env", "host_notify", &notification);
  linker.define("env", "heap_release", &heap);
  linker.define("env", "jit_compile", &translation);
  const engine::Instance made = store_.instantiate(module_, linker);
  made.start();

  if (!thread_block_) {
    const auto size = std::uint32_t(read_i32_global(made, "__tls_size"));
    const auto alignment = std::uint32_t(read_i32_global(made, "__tls_align"));
    const auto allocate = find_typed(made, "zodudod_alloc_aligned", {{Type::i32, Type::i32}, {Type::i32}});
    thread_block_ = std::uint32_t(allocate(size, alignment));
  }
  find_typed(made, "__wasm_init_tls", {{Type::i32}, {}})(*thread_block_);

  std::vector<engine::Function> offered;
  for (const char* name : for_translations) offered.push_back(find_any_type(made, name));
  engine::Function ready = find_typed(made, "zodudod_jit_ready", {{Type::i32}, {}});
  return {table, find_exports(made), std::move(offered), std::move(ready)};
}

// ------------------------------------------------------------------- Bytes, in and out

std::uint32_t Emulator::give(std::string_view bytes) const {
  const auto address = std::uint32_t(integer(Export::alloc, std::uint32_t(bytes.size())));
  std::memcpy(memory_.at(address, bytes.size()), bytes.data(), bytes.size());
  return address;
}

void Emulator::take_back(std::uint32_t address, size_t size) const {
  call(Export::free, address, std::uint32_t(size));
}

std::string_view Emulator::shown(std::uint32_t size) const {
  const auto address = std::uint32_t(integer(Export::buf));
  return {reinterpret_cast<const char*>(memory_.at(address, size)), size};
}

void Emulator::fail(Export which, const std::string& more) const {
  const auto address = std::uint32_t(integer(Export::error)),
             size = std::uint32_t(integer(Export::error_len));
  const std::string text(reinterpret_cast<const char*>(memory_.at(address, size)), size);
  throw Error(name_of(which) + more + ": " + text);
}

double Emulator::milliseconds() const { return count(Clock::now() - host_.start); }

// ------------------------------------------------------------------- Slices

std::int32_t Emulator::run_slice(std::int32_t budget) {
  const auto begin = Clock::now();
  install(translator_.take());
  const auto started = Clock::now();
  const std::int32_t status = integer(Export::run, budget);
  const auto ended = Clock::now();
  times_.running += ended - started;
  if (rotation_limit_ && counts_.live >= rotation_limit_) rotate();

  const auto stall = (started - begin) + (Clock::now() - ended);
  times_.stalled += stall;
  times_.long_stalls += stall >= std::chrono::milliseconds(2);
  times_.longest_stall = std::max(times_.longest_stall, stall);
  return status;
}

void Emulator::install(std::vector<Translation> made) {
  for (Translation& translation : made) {
    counts_.compiling += translation.took;
    auto& bucket = counts_.buckets[std::min<std::uint64_t>(counts_.live / 64, 7)];
    ++bucket.count;
    bucket.took += translation.took;
    try {
      if (!translation.module) throw Error("no module");
      instantiate(*translation.module, translation.slot);
    } catch (const Error&) {  // the emulator does without it
      ++counts_.failed;
      continue;
    }
    counts_.wasm_bytes += translation.size;
    ++counts_.installed;
    installed_.insert_or_assign(translation.slot, Installed{*translation.module, translation.size});
    instance_->ready(translation.slot);
  }
}

// Its one function goes to the slot, where the emulator finds it.
void Emulator::instantiate(const engine::Module& module, std::uint32_t slot) {
  engine::Linker linker;
  for (const engine::ImportType& import : module.imports()) {
    if (linker.find(import.module, import.name)) continue;
    const auto found = std::find(std::begin(for_translations), std::end(for_translations), import.name);
    if (import.name == "m")
      linker.define(import.module, import.name, memory_.shared());
    else if (found != std::end(for_translations))
      linker.define(import.module, import.name, instance_->for_translations[found - for_translations]);
    else
      throw Error("a JIT module imports " + import.name);
  }
  const auto begin = Clock::now();
  const engine::Instance made = store_.instantiate(module, linker);
  counts_.instantiating += Clock::now() - begin;
  const auto entry = made.find("f");
  const auto* function = entry ? std::get_if<engine::Function>(&*entry) : nullptr;
  if (!function) throw Error("a JIT module exports no f");
  instance_->table.set(slot, *function);
  ++counts_.live;
}

// A new instance on the same memory takes the old one's place, and with it go all translations but the most
// used ones.
void Emulator::rotate() {
  install(translator_.take_all());
  const unsigned most = std::min(rotation_limit_ / 2, 48U);
  const std::int32_t planned = integer(Export::jit_rotate_plan, most, 4096U);
  std::vector<std::pair<std::uint32_t, Installed>> kept;
  for (std::int32_t i = 0; i < planned; ++i) {
    const auto found = installed_.find(std::uint32_t(integer(Export::jit_rotate_slot, i)));
    if (found != installed_.end()) kept.emplace_back(*found);
  }

  Instance next = build();
  instance_ = std::move(next);
  installed_.clear();
  counts_.live = 0;
  std::vector<std::uint32_t> slots;
  for (auto& [slot, translation] : kept) {
    try {
      instantiate(translation.module, slot);
    } catch (const Error&) {  // left out, and the emulator isn't told that it stays
      continue;
    }
    installed_.insert_or_assign(slot, std::move(translation));
    slots.push_back(slot);
  }
  store_.collect();
  for (const std::uint32_t slot : slots) call(Export::jit_rotate_keep, slot);
  call(Export::jit_rotate_commit);
  ++times_.rotations;
}

}  // namespace kivo::compute
