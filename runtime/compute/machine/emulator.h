// The emulator of a machine: one instance of its module, and the conventions by which it is called. For this
// room, and there for the machine's thread alone.
#pragma once

#include <bit>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/compute/machine/exports.h"
#include "runtime/compute/machine/translations.h"

namespace kivo::compute {

// A fault of the emulator after which nothing it says counts. It ends the machine's thread.
struct Panic {
  const char* reason;
};

// The memory that the emulator shares with its translations, and that outlives its instances.
class GuestMemory {
 public:
  explicit GuestMemory(const engine::MemoryType& type)
      : shared_(std::make_shared<const engine::SharedMemory>(type)) {}

  const std::shared_ptr<const engine::SharedMemory>& shared() const { return shared_; }
  void seen_by(engine::Store& store) { seen_.emplace(store.memory(*shared_)); }
  size_t size() const { return size_ = seen_->size(); }

  // The bytes at an address, which have to lie within the memory: else a Panic is thrown.
  std::uint8_t* at(std::uint32_t address, std::uint64_t size) const;

 private:
  const std::shared_ptr<const engine::SharedMemory> shared_;
  std::optional<engine::Memory> seen_;
  mutable size_t size_ = 0;  // when it was last looked at: a memory only grows
};

// What was translated, over the machine's life.
struct TranslationCounts {
  std::uint64_t live = 0, installed = 0, failed = 0, wasm_bytes = 0;
  Clock::duration compiling{}, instantiating{};
  struct Bucket {  // of modules that were ready while so many lived: 64 for each bucket
    std::uint64_t count = 0;
    Clock::duration took{};
  } buckets[8];
};

// How its time went.
struct SliceTimes {
  Clock::duration running{}, stalled{}, longest_stall{};
  std::uint64_t long_stalls = 0, rotations = 0;
};

class Emulator {
 public:
  // `module` must import a shared memory. Throws an Error.
  Emulator(const engine::Module& module, std::uint32_t memory_mb, unsigned rotation_limit);

  // Calls. A trap is thrown as an Error.
  template <class... T>
  engine::Word call(Export which, T... parameters) const {
    return instance_->exports[size_t(which)](word(parameters)...);
  }
  template <class... T>
  std::int32_t integer(Export which, T... parameters) const {
    return std::int32_t(call(which, parameters...));
  }
  template <class... T>
  double number(Export which, T... parameters) const {
    return std::bit_cast<double>(call(which, parameters...));
  }

  // Calls `use` with the address of a copy of the bytes, and frees that.
  template <class Use>
  auto with(std::string_view bytes, Use use) const {
    const std::uint32_t address = give(bytes);
    if constexpr (std::is_void_v<decltype(use(address))>) {
      use(address);
      take_back(address, bytes.size());
    } else {
      auto result = use(address);
      take_back(address, bytes.size());
      return result;
    }
  }
  std::uint32_t give(std::string_view bytes) const;  // a copy that the caller frees
  void take_back(std::uint32_t address, size_t size) const;

  // What the emulator shows after a call that gave its length.
  std::string_view shown(std::uint32_t size) const;

  // "zodudod_create: " with what the emulator says about its last failure.
  [[noreturn]] void fail(Export which, const std::string& more = "") const;

  // Runs the machine for a while: 0 when that is used up, 1 when it waits, else it has halted. What was
  // translated meanwhile is put in place first. Of too many translations only those in use are kept.
  std::int32_t run_slice(std::int32_t budget);

  double milliseconds() const;  // since the start, as the emulator counts
  void clear_notification() { host_.notified = false; }

  const GuestMemory& memory() const { return memory_; }
  const TranslationCounts& translations() const { return counts_; }
  const SliceTimes& times() const { return times_; }
  std::uint64_t compiled_inline() const { return translator_.compiled_by_the_machine(); }

 private:
  struct Host {  // what its imports reach
    Clock::time_point start = Clock::now();
    bool notified = false;
    Emulator* emulator;
  };
  struct Instance {
    engine::Table table;
    std::vector<engine::Function> exports, for_translations;
    engine::Function ready;
  };
  struct Installed {
    engine::Module module;
    size_t size;
  };
  static engine::Word microtick(void* host, const engine::Word*);
  static engine::Word wall_clock(void* host, const engine::Word*);
  static engine::Word notify(void* host, const engine::Word*);
  static engine::Word release(void* host, const engine::Word*);
  static engine::Word compile(void* host, const engine::Word* parameters);

  static engine::Word word(std::int32_t value) { return std::uint32_t(value); }
  static engine::Word word(std::uint32_t value) { return value; }
  static engine::Word word(double value) { return std::bit_cast<engine::Word>(value); }

  Instance build();
  void install(std::vector<Translation> made);
  void instantiate(const engine::Module& module, std::uint32_t slot);
  void rotate();

  const engine::Module module_;
  const unsigned rotation_limit_;
  Host host_{.emulator = this};
  engine::Store store_;  // goes last of all that belongs to it
  GuestMemory memory_;
  Translator translator_;
  std::optional<std::uint32_t> thread_block_;  // the emulator's thread-local data
  std::optional<Instance> instance_;
  std::map<std::uint32_t, Installed> installed_;  // translations in this instance, by their slots
  TranslationCounts counts_;
  SliceTimes times_;
};

// What machines run with: translations share the memory with the emulator, whose own calls go deep.
inline constexpr engine::Settings machine_settings{
    .guest_stack = 200 << 20, .threads = true, .exceptions = false};

}  // namespace kivo::compute
