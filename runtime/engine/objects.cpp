// What belongs to a store: functions, memories, tables, globals, instances.
#include "runtime/engine/module.h"

namespace kivo::engine {
namespace {

// The classes below hold a rooted object but no context, so their methods work in the context
// current on this thread, which must be the one the object belongs to.
JSContext* this_context() { return Context::current().cx(); }

// Asks the memory object for its buffer anew each time, because growing a WebAssembly memory
// detaches the old buffer and puts another in its place. The visitor gets address, byte length and
// sharedness from one reading.
template <class Visit>
auto buffer_of(const Memory& memory, Visit visit) {
  JSContext* cx = this_context();
  RootedObject object(cx, memory.root()->object), buffer(cx, get(cx, object, "buffer"));
  size_t size;
  bool shared;
  uint8_t* data;
  if (JS::IsSharedArrayBufferObject(buffer)) {
    JS::GetSharedArrayBufferLengthAndData(buffer, &size, &shared, &data);
  } else {
    JS::GetArrayBufferLengthAndData(buffer, &size, &shared, &data);
  }
  return visit(data, size, shared);
}

}  // namespace

// Only the count of parameters is checked: a Word carries no type, so the caller must have packed
// each one by type_.parameters. Exactly one result is converted; a function with another number of
// results gives 0.
Word Function::call(std::span<const Word> parameters) const {
  JSContext* cx = this_context();
  if (parameters.size() != type_.parameters.size()) throw Error("a guest's function was called wrongly");
  // Rooted, because converting an i64 allocates a BigInt and may collect garbage while earlier
  // values wait here.
  JS::RootedValueVector values(cx);
  if (!values.resize(parameters.size())) throw std::bad_alloc();
  for (size_t i = 0; i < parameters.size(); ++i) to_value(cx, type_.parameters[i], parameters[i], values[i]);
  RootedValue function(cx, JS::ObjectValue(*root()->object)), result(cx);
  if (!JS::Call(cx, JS::UndefinedHandleValue, function, values, &result)) throw_failure(cx);
  return type_.results.size() == 1 ? to_word(type_.results[0], result) : 0;
}

uint8_t* Memory::data() const {
  return buffer_of(*this, [](uint8_t* data, size_t, bool) { return data; });
}

// Counts bytes, not pages: a memory of 2 pages gives 131072.
size_t Memory::size() const {
  return buffer_of(*this, [](uint8_t*, size_t size, bool) { return size; });
}

bool Memory::shared() const {
  return buffer_of(*this, [](uint8_t*, size_t, bool shared) { return shared; });
}

uint32_t Table::size() const {
  JSContext* cx = this_context();
  RootedValue size(cx);
  if (!JS_GetProperty(cx, root()->object, "length", &size)) throw_failure(cx);
  return uint32_t(size.toNumber());
}

// Returns the size before growing, which is the first new slot: a table of 10 grown by 5 gives 10,
// and slots 10 to 14 are new. Growing past the maximum throws.
uint32_t Table::grow(uint32_t count) const {
  JSContext* cx = this_context();
  RootedValue by(cx, JS::NumberValue(count)), before(cx);
  call_method(cx, root()->object, "grow", JS::HandleValueArray(by), &before);
  return uint32_t(before.toNumber());
}

void Table::set(uint32_t slot, const Function& function) const {
  JSContext* cx = this_context();
  JS::RootedValueArray<2> arguments(cx);
  arguments[0].setNumber(slot);
  // The engine accepts only functions exported by a module here, which is why with_type in
  // store.cpp wraps native ones first.
  arguments[1].setObject(*function.root()->object);
  RootedValue nothing(cx);
  call_method(cx, root()->object, "set", arguments, &nothing);
}

Word Global::get() const {
  JSContext* cx = this_context();
  RootedValue value(cx);
  if (!JS_GetProperty(cx, root()->object, "value", &value)) throw_failure(cx);
  return to_word(type_.value, value);
}

void Global::set(Word word) const {
  JSContext* cx = this_context();
  RootedValue value(cx);
  to_value(cx, type_.value, word, &value);
  if (!JS_SetProperty(cx, root()->object, "value", value)) throw_failure(cx);
}

// Store::instantiate does not call this, so its caller has to. The empty type given below means no
// parameters and no results.
void Instance::start() const {
  if (!module_.code().interface.start) return;
  RootedObject exports(this_context(), root()->object);
  Function(engine::root(engine::get(this_context(), exports, start_export)), {})();
}

std::optional<Extern> Instance::find(std::string_view name) const {
  const Interface& interface = module_.code().interface;
  auto found = interface.export_index.find(name);
  if (found == interface.export_index.end()) return {};
  JSContext* cx = this_context();
  RootedObject exports(cx, root()->object);
  auto object = engine::root(engine::get(cx, exports, name));
  // Kind and type come from the module's interface, not from the engine's object. After the four
  // tests below, TagType is the one alternative left.
  const ExternType& type = interface.exports[found->second].type;
  if (auto* function = std::get_if<FunctionType>(&type)) return Function(object, *function);
  if (auto* global = std::get_if<GlobalType>(&type)) return Global(object, *global);
  if (std::holds_alternative<MemoryType>(type)) return Memory(object);
  if (std::holds_alternative<TableType>(type)) return Table(object);
  return Tag(object);
}

Function Instance::function(std::string_view name, const FunctionType& type) const {
  auto found = find(name);
  if (!found) throw Error("failed to find function export `" + std::string(name) + "`");
  auto* function = std::get_if<Function>(&*found);
  if (!function || function->type() != type)
    throw Error("failed to convert function `" + std::string(name) + "` to given type");
  return *function;
}

}  // namespace kivo::engine
