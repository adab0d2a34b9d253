// Calls what guests import, as a guest with 1 MiB of memory would. For tests.
//
//   HostCalls host;
//   host.put(64, "localhost");
//   EXPECT_EQ(host("kivo_net.resolve", 64, 9, 4, 8), 0);
//   EXPECT_EQ(host.get<uint32_t>(8), 3);
#pragma once

#include "runtime/host/threads.h"

namespace kivo::host {

class HostCalls {
 public:
  static constexpr uint32_t memory_size = 1 << 20;

  // A guest with threads has a shared memory.
  enum class Kind { plain, threaded };
  explicit HostCalls(Kind kind = Kind::plain)
      : store_(kind == Kind::plain ? engine::plain : engine::with_threads, &call_) {
    if (kind == Kind::threaded) {
      guest->shared_memory = std::make_shared<engine::SharedMemory>(engine::MemoryType{{16, 16}, true});
      call_.memory = Memory(store_.memory(*guest->shared_memory));
    } else {
      call_.memory = new_memory(store_);
    }
  }
  ~HostCalls() { call_.memory = {}; }  // belongs to the store

  // As a guest without threads has it.
  static Memory new_memory(engine::Store& store) {
    constexpr uint8_t program[] = {0, 'a', 's', 'm', 1,   0,   0,   0,   5,   3,   1, 0, 16,
                                   7, 10,  1,   6,   'm', 'e', 'm', 'o', 'r', 'y', 2, 0};
    engine::Instance instance = store.instantiate(engine::Module::compile(program), {});
    return Memory(std::get<engine::Memory>(*instance.find("memory")));
  }

  const std::shared_ptr<Latch> latch = std::make_shared<Latch>();
  const std::shared_ptr<Guest> guest =
      std::make_shared<Guest>(std::vector<std::string>(), Guest::Variables(), latch);

  // What the guest receives from "module.function".
  template <class... T>
  int32_t operator()(std::string_view name, T... parameters) {
    size_t dot = name.find('.');
    const engine::Extern* found = linker_.find(name.substr(0, dot), name.substr(dot + 1));
    if (!found) throw Error("no function " + std::string(name));
    const engine::Word words[] = {engine::Word(parameters)..., 0};
    return int32_t(std::get<const engine::HostFunction*>(*found)->body(&call_, words));
  }

  Memory& memory() { return call_.memory; }
  void put(uint32_t address, std::string_view bytes) { call_.memory.write_bytes(address, bytes); }
  template <class T>
  void put(uint32_t address, T value)
    requires std::is_arithmetic_v<T>
  {
    call_.memory.write(address, value);
  }
  template <class T>
  T get(uint32_t address) {
    return call_.memory.read<T>(address);
  }

 private:
  engine::Linker linker_ = link_general_guest(false);
  Call call_{*guest, {}};
  engine::Store store_;
};

}  // namespace kivo::host
