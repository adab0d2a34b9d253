// Runs WebAssembly on threads of ours. Which engine does the work stays in this room.
//
//   Module program = Module::compile(bytes);        // on any thread, for all threads
//
//   Store store(settings.guest_stack, &call);       // on the thread that runs the guest
//   Linker linker;
//   linker.define("env", "tick", function);
//   Instance guest = store.instantiate(program, linker);
//   guest.start();
//   guest.function("_start", {})();
//
// A host function ends its guest by throwing: the exception passes over the guest's
// code, none of whose handlers sees it, and leaves the call that had entered the guest.
//
// The engine starts by itself and stops when the process exits. While guests still
// run, an exit ends them on the spot.
#pragma once

#include <array>
#include <cstddef>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string_view>

#include "common/error.h"
#include "runtime/engine/types.h"

namespace kivo::engine {

// What a module may use, and how deep its calls may go. Precompiled code is bound to it.
struct Settings {
  size_t guest_stack;
  bool threads;  // shared memories and atomic instructions
  bool exceptions;
  bool operator==(const Settings&) const = default;
};
constexpr Settings plain{64 << 20, false, false};
constexpr Settings with_threads{8 << 20, true, false};
constexpr Settings with_all{64 << 20, true, true};

// Why guest code ended by itself.
class Trap : public Error {
 public:
  enum class Kind { unreachable, out_of_bounds, stack_overflow, other };
  Trap(Kind kind, const std::string& message) : Error(message), kind_(kind) {}
  Kind kind() const { return kind_; }

 private:
  Kind kind_;
};

// Why guest code ended after Store::stop().
class Stopped : public Error {
 public:
  Stopped() : Error("the guest was stopped") {}
};

class Context;

// A compiled module. Copies are cheap and share the code.
class Module {
 public:
  Module() = default;  // none yet

  // Throws an Error for bytes that are no module, or that need what `settings` lack.
  // `cache` is a folder of compiled code that only its owner can read, or empty. What is
  // damaged there, or made by another build of the engine, is made anew. So is next time
  // what can't be saved now.
  static Module compile(std::span<const uint8_t> bytes, const Settings& settings = plain,
                        const std::filesystem::path& cache = {});

  // The same for a large module that is only made where the cache lacks its code. `digest` is its SHA-256 in
  // hexadecimal.
  static Module load(const std::string& digest, const std::function<std::string()>& make,
                     const Settings& settings, const std::filesystem::path& cache);

  const Settings& settings() const;
  const std::vector<ImportType>& imports() const;
  const std::vector<ExportType>& exports() const;
  std::span<const uint8_t> custom_section(std::string_view name) const;  // empty when there is none

  // Where the module's own elements, with which it fills a table, have this exported function.
  std::optional<uint32_t> element(std::string_view name) const;

  struct Code;
  const Code& code() const { return *code_; }

 private:
  friend class Store;
  explicit Module(std::shared_ptr<const Code> code) : code_(std::move(code)) {}
  std::shared_ptr<const Code> code_;
};

// A parameter or result: an i32 in the lower half, an f32 or f64 as its bits.
using Word = uint64_t;

// What guests call. Always a constant: the engine keeps the address.
struct HostFunction {
  std::span<const Type> parameters, results;         // numbers only; at most 16, and 1
  Word (*body)(void* data, const Word* parameters);  // `data` is the store's
};

// The following belong to the store that made them and are used on its thread alone.
// They keep what they name alive, and must go before their store.
class Object {
 public:
  struct Root;
  explicit Object(std::shared_ptr<Root> root) : root_(std::move(root)) {}
  const std::shared_ptr<Root>& root() const { return root_; }

 private:
  std::shared_ptr<Root> root_;
};

class Function : public Object {
 public:
  Function(std::shared_ptr<Root> root, FunctionType type) : Object(std::move(root)), type_(std::move(type)) {}
  const FunctionType& type() const { return type_; }

  // Throws a Trap, Stopped, or what a host function threw.
  Word call(std::span<const Word> parameters) const;
  template <class... T>
  Word operator()(T... parameters) const {
    return call(std::array<Word, sizeof...(T)>{Word(parameters)...});
  }

 private:
  FunctionType type_;
};

// Guest code may let a memory grow, but it never moves or shrinks.
class Memory : public Object {
 public:
  using Object::Object;
  uint8_t* data() const;
  size_t size() const;  // at this moment; takes a while
  bool shared() const;
};

class Table : public Object {
 public:
  using Object::Object;
  uint32_t size() const;
  uint32_t grow(uint32_t count) const;  // returns the first new slot
  void set(uint32_t slot, const Function& function) const;
};

class Global : public Object {
 public:
  Global(std::shared_ptr<Root> root, GlobalType type) : Object(std::move(root)), type_(type) {}
  const GlobalType& type() const { return type_; }
  Word get() const;
  void set(Word value) const;

 private:
  GlobalType type_;
};

// A kind of exceptions, which modules that throw and catch them must have in common.
class Tag : public Object {
 public:
  using Object::Object;
};

// A memory for guests on several threads, which belongs to no store.
class SharedMemory {
 public:
  explicit SharedMemory(const MemoryType& type);
  ~SharedMemory();
  SharedMemory(const SharedMemory&) = delete;

  const MemoryType& type() const { return type_; }
  uint8_t* data() const { return data_; }

  // Wakes the guests that sleep on the word at `address`, from any thread.
  void wake(uint32_t address) const;

  struct Handle;
  Handle& handle() const { return *handle_; }

 private:
  MemoryType type_;
  std::unique_ptr<Handle> handle_;
  uint8_t* data_ = nullptr;
};

using Extern = std::variant<const HostFunction*, std::shared_ptr<const SharedMemory>, Function, Memory, Table,
                            Global, Tag>;

// What is offered to modules, by name.
class Linker {
 public:
  // Throws an Error when the name is taken.
  void define(std::string_view module, std::string_view name, Extern value);
  const Extern* find(std::string_view module, std::string_view name) const;

 private:
  std::map<std::pair<std::string, std::string>, Extern, std::less<>> values_;
};

class Instance : public Object {
 public:
  // Runs the module's own start function, if it has one. Call it once, first.
  void start() const;

  // What the module exports under this name, unless nothing.
  std::optional<Extern> find(std::string_view name) const;

  // Throws an Error when there is no function of this name and type.
  Function function(std::string_view name, const FunctionType& type) const;

 private:
  friend class Store;
  Instance(std::shared_ptr<Root> root, Module module) : Object(std::move(root)), module_(std::move(module)) {}
  Module module_;
};

// What a thread needs to run guests: one at a time, made and destroyed there.
class Store {
 public:
  // The guest's stack is a part of the thread's own: leave a megabyte to host functions.
  // `data` reaches the host functions.
  explicit Store(const Settings& settings, void* data = nullptr);
  ~Store();
  Store(const Store&) = delete;

  // For the many small modules that a guest makes while it runs: compiles at once, on this thread. Nothing of
  // them can be saved.
  Module compile(std::span<const uint8_t> bytes);

  // Gives back the memory of what nobody has any more. The engine does so by itself for its own objects, but
  // doesn't see how large compiled code is.
  void collect();

  // Throws an Error that names the first import which `linker` lacks or has in
  // another type.
  Instance instantiate(const Module& module, const Linker& linker);

  Memory memory(const SharedMemory& shared);  // as this thread sees it
  Table new_table(const TableType& type);
  Global new_global(const GlobalType& type, Word value);
  // One that isn't there: whoever calls it ends with an Error of this message.
  Function new_missing_function(const FunctionType& type, std::string message);

  // Ends the guest code that runs or sleeps here, now and later. A system call in which a host
  // function waits fails with EINTR. From any thread.
  void stop();

 private:
  const Settings settings_;
  std::unique_ptr<Context> context_;
};

}  // namespace kivo::engine
