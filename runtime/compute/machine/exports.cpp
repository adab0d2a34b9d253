#include "runtime/compute/machine/exports.h"

#include <algorithm>

#include "common/error.h"

namespace kivo::compute {
namespace {

using engine::FunctionType, engine::Type;

// "ii" stands for two i32, "l" for i64, "d" for f64.
struct Row {
  const char *name, *parameters, *results;
};
constexpr Row rows[] = {
    {"create", "iiii", "i"},
    {"jit_config", "ii", ""},
    {"jit_rotate_plan", "ii", "i"},
    {"jit_rotate_slot", "i", "i"},
    {"jit_rotate_keep", "i", ""},
    {"jit_rotate_commit", "", ""},
    {"fs_load", "ii", "i"},
    {"boot_from_fs", "ii", "i"},
    {"run", "i", "i"},
    {"wake_ms", "", "d"},
    {"events", "", "i"},
    {"buf", "", "i"},
    {"alloc", "i", "i"},
    {"free", "ii", ""},
    {"blob", "iiii", "i"},
    {"blob_buf", "i", "i"},
    {"blob_raw", "iiiii", "i"},
    {"blob_failed", "ii", ""},
    {"seed", "ii", ""},
    {"error", "", "i"},
    {"error_len", "", "i"},
    {"tick", "d", ""},
    {"tcp_connect", "i", "i"},
    {"tcp_accept", "i", ""},
    {"tcp_refuse", "i", ""},
    {"tcp_send", "iii", ""},
    {"tcp_buffered", "i", "i"},
    {"tcp_close", "i", ""},
    {"set_fs_cache", "i", ""},
    {"save_begin", "", "i"},
    {"save_next", "", "i"},
    {"save_abort", "", ""},
    {"state_begin", "i", ""},
    {"state_feed", "ii", "i"},
    {"state_finish", "", "i"},
    {"clock_advance", "d", ""},
    {"insn_count", "", "d"},
    {"jit_stat", "i", "d"},
    {"mem_ptr", "", "i"},
    {"mem_size", "", "i"},
    {"pc64", "", "l"},
    {"el", "", "i"},
};

std::vector<Type> types(const char* letters) {
  std::vector<Type> list;
  for (; *letters; ++letters)
    list.push_back(*letters == 'i' ? Type::i32 : *letters == 'l' ? Type::i64 : Type::f64);
  return list;
}

std::string name(Type type) {
  const std::string list = engine::text({{type}, {}});  // "(i32) -> ()"
  return list.substr(1, list.find(')') - 1);
}

// `swapped` puts the guest's type first in the message, as for parameters.
void compare(const std::vector<Type>& wanted, const std::vector<Type>& found, bool swapped) {
  const size_t both = std::min(wanted.size(), found.size());
  for (size_t i = 0; i < both; ++i)
    if (wanted[i] != found[i])
      throw Error("type mismatch: expected " + name(swapped ? found[i] : wanted[i]) + ", found " +
                  name(swapped ? wanted[i] : found[i]));
  if (wanted.size() != found.size())
    throw Error("expected " + std::to_string(wanted.size()) + " types, found " +
                std::to_string(found.size()));
}

}  // namespace

std::string name_of(Export wanted) { return std::string("zodudod_") + rows[size_t(wanted)].name; }

std::vector<engine::Function> find_exports(const engine::Instance& emulator) {
  std::vector<engine::Function> found;
  for (const Row& row : rows)
    found.push_back(find_typed(emulator, std::string("zodudod_") + row.name,
                               {types(row.parameters), types(row.results)}));
  return found;
}

engine::Function find_typed(const engine::Instance& emulator, const std::string& name,
                            const FunctionType& type) {
  const auto found = emulator.find(name);
  const auto* function = found ? std::get_if<engine::Function>(&*found) : nullptr;
  if (!function) throw Error("failed to find function export `" + name + "`");
  within("failed to convert function `" + name + "` to given type", [&] {
    within("type mismatch with parameters",
           [&] { compare(type.parameters, function->type().parameters, true); });
    within("type mismatch with results", [&] { compare(type.results, function->type().results, false); });
  });
  return *function;
}

engine::Function find_any_type(const engine::Instance& emulator, const std::string& name) {
  const auto found = emulator.find(name);
  const auto* function = found ? std::get_if<engine::Function>(&*found) : nullptr;
  return function ? *function : throw Error("zodudod exports no " + name);
}

std::int32_t read_i32_global(const engine::Instance& emulator, const std::string& name) {
  const auto found = emulator.find(name);
  const auto* global = found ? std::get_if<engine::Global>(&*found) : nullptr;
  if (!global || global->type().value != Type::i32) throw Error("zodudod exports no i32 global " + name);
  return std::int32_t(global->get());
}

}  // namespace kivo::compute
