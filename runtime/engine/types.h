// The types of what WebAssembly modules import and export.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace kivo::engine {

// typing_module in store.cpp writes these values straight into a module's bytes, so a changed
// number would produce a broken module or another type.
enum class Type : uint8_t {  // by their numbers in a module
  i32 = 0x7f,
  i64 = 0x7e,
  f32 = 0x7d,
  f64 = 0x7c,
  v128 = 0x7b,
  funcref = 0x70,
  externref = 0x6f,
};

struct FunctionType {
  std::vector<Type> parameters, results;
  bool operator==(const FunctionType&) const = default;
};

struct Limits {
  uint32_t minimum = 0;
  // Empty means no maximum, which differs from a maximum of 0: Description::add then leaves the
  // property out.
  std::optional<uint32_t> maximum = {};
  bool operator==(const Limits&) const = default;
};

struct MemoryType {
  // A minimum of 2 means 131072 bytes.
  Limits pages;  // of 64 KiB
  bool shared = false;
  bool operator==(const MemoryType&) const = default;
};

struct TableType {
  Type element = Type::funcref;
  Limits size;
  bool operator==(const TableType&) const = default;
};

struct GlobalType {
  Type value = Type::i32;
  // Passed to the engine as "mutable" by Store::new_global.
  bool changes = false;
  bool operator==(const GlobalType&) const = default;
};

struct TagType {  // of exceptions
  std::vector<Type> parameters;
  bool operator==(const TagType&) const = default;
};

using ExternType = std::variant<FunctionType, TableType, MemoryType, GlobalType, TagType>;

struct ImportType {
  std::string module, name;
  ExternType type;
};

struct ExportType {
  std::string name;
  ExternType type;
};

// "(i32, i64) -> (i32)"
std::string text(const FunctionType& type);

}  // namespace kivo::engine
