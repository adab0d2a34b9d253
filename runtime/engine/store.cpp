/*
 * Links a module's imports to what the host offers and makes instances inside a store's own
 * context. A Linker maps pairs of module and import name to values; Store::instantiate looks up
 * each import, checks it, and builds the nested record that WebAssembly.Instance expects. Host
 * functions become native functions carrying a pointer to their description, and guest calls to
 * them arrive in enter_host, which converts the words and keeps C++ exceptions in the context.
 * Those pointers are raw, so what they point to must outlive the functions.
 */
#include "runtime/engine/module.h"
#include "runtime/engine/shared_memory.h"

namespace kivo::engine {
namespace {

constexpr size_t most_parameters = 16;

// Where every call of a guest to the host arrives.
bool enter_host(JSContext* cx, unsigned count, JS::Value* values) {
  JS::CallArgs arguments = JS::CallArgsFromVp(count, values);
  // Slot 0 holds the pointer that native_function stored there.
  JS::Value described = js::GetFunctionNativeReserved(&arguments.callee(), 0);
  const auto& function = *static_cast<const HostFunction*>(described.toPrivate());
  Context& context = Context::current();
  Word words[most_parameters];
  for (size_t i = 0; i < function.parameters.size(); ++i)
    words[i] = to_word(function.parameters[i], arguments[unsigned(i)]);
  try {
    Word result = function.body(context.data, words);
    if (function.results.empty()) {
      arguments.rval().setUndefined();
    } else if (function.results[0] == Type::i32) {
      arguments.rval().setInt32(int32_t(result));
    } else {
      // This may throw, so it stands inside the try block: a C++ exception must not unwind through
      // the engine's frames.
      to_value(cx, function.results[0], result, arguments.rval());
    }
    // A stop that came while the host's body ran takes effect here: false ends the guest instead
    // of resuming it.
    return !context.stopped();
  } catch (...) {
    context.thrown = std::current_exception();
    return false;  // with no exception of the engine's pending: no handler of the guest sees it
  }
}

// Where calls of functions arrive that aren't there.
bool refuse_call(JSContext*, unsigned count, JS::Value* values) {
  const JS::CallArgs arguments = JS::CallArgsFromVp(count, values);
  const JS::Value message = js::GetFunctionNativeReserved(&arguments.callee(), 0);
  Context::current().thrown =
      std::make_exception_ptr(Error(*static_cast<const std::string*>(message.toPrivate())));
  return false;
}

// Calls `native`, which finds `known` in the function.
JSObject* native_function(JSContext* cx, JSNative native, const void* known) {
  JSFunction* made = js::NewFunctionWithReserved(cx, native, 0, 0, "host");
  if (!made) throw_failure(cx);
  JSObject* object = JS_GetFunctionObject(made);
  // A private value takes only a plain void pointer; enter_host and refuse_call cast it back to
  // const.
  js::SetFunctionNativeReserved(object, 0, JS::PrivateValue(const_cast<void*>(known)));
  return object;
}

JSObject* host_function(JSContext* cx, const HostFunction* function) {
  return native_function(cx, enter_host, function);
}

FunctionType type_of(const HostFunction& function) {
  return {{function.parameters.begin(), function.parameters.end()},
          {function.results.begin(), function.results.end()}};
}

// The engine would link a host function to any type. What else differs it refuses itself.
bool fits(const ExternType& wanted, const Extern& offered) {
  // Null when the import isn't a function. So the last line lets a memory, table or global pass
  // for any import that isn't a function, and leaves the closer check to the engine.
  auto* type = std::get_if<FunctionType>(&wanted);
  if (auto* function = std::get_if<const HostFunction*>(&offered))
    return type && *type == type_of(**function);
  if (auto* function = std::get_if<Function>(&offered)) return type && *type == function->type();
  return !type;
}

// A host function gets a new function object each time, and a shared memory a new object of this
// context over the same pages. The nullptr below only lets the visitor compile for the
// alternatives already handled.
JSObject* to_object(JSContext* cx, const Extern& value) {
  if (auto* function = std::get_if<const HostFunction*>(&value)) return host_function(cx, *function);
  if (auto* memory = std::get_if<std::shared_ptr<const SharedMemory>>(&value))
    return (*memory)->handle().in(cx);
  return std::visit(
      [](const auto& object) -> JSObject* {
        if constexpr (std::is_base_of_v<Object, std::decay_t<decltype(object)>>) return object.root()->object;
        return nullptr;
      },
      value);
}

// The exports of a new instance.
JSObject* new_instance(JSContext* cx, HandleObject code, HandleObject imports) {
  JS::RootedValueArray<2> arguments(cx);
  arguments[0].setObject(*code);
  arguments[1].setObject(*imports);
  RootedObject instance(cx, construct(cx, "Instance", arguments));
  return get(cx, instance, "exports");
}

// Tables take only functions of modules. So a small module imports the host's function
// with its exact type, and exports it again.
std::vector<uint8_t> typing_module(const FunctionType& type) {
  // The header of each WebAssembly binary: the magic bytes, then version 1 as four bytes, lowest
  // first.
  std::vector<uint8_t> module = {0, 'a', 's', 'm', 1, 0, 0, 0};
  // Sizes are LEB128 numbers, which take a single byte only below 128.
  auto section = [&](uint8_t id, const std::vector<uint8_t>& content) {  // shorter than 128 bytes
    module.insert(module.end(), {id, uint8_t(content.size())});
    module.insert(module.end(), content.begin(), content.end());
  };
  // One type, of the function form 0x60. For (i32, i64) -> (i32) the content becomes 1, 0x60, 2,
  // 0x7f, 0x7e, 1, 0x7f, so the section's size byte is 7.
  std::vector<uint8_t> signature = {1, 0x60};
  for (const auto& types : {type.parameters, type.results}) {
    signature.push_back(uint8_t(types.size()));
    for (Type one : types) signature.push_back(uint8_t(one));
  }
  section(1, signature);
  // One import, "f" of module "h", a function (kind 0) of type 0. Imports take the first function
  // indices, so the export below names index 0, and the module needs no code of its own.
  section(2, {1, 1, 'h', 1, 'f', 0, 0});
  section(7, {1, 1, 'f', 0, 0});
  return module;
}

Function with_type(Context& context, FunctionType type, JSObject* given) {
  JSContext* cx = context.cx();
  // Rooted first, since the compiling and the new objects below may collect garbage.
  RootedObject function(cx, given);
  // Each signature is compiled once per context; later functions of the same type reuse the module
  // and only make a new instance.
  auto& typed = context.typed[text(type)];
  if (!typed) typed = compile_here(cx, typing_module(type));
  RootedObject code(cx, typed->createObject(cx)), from(cx, new_record(cx)), imports(cx, new_record(cx));
  if (!code) throw_failure(cx);
  RootedValue made(cx, JS::ObjectValue(*function));
  set(cx, from, "f", made);
  made.setObject(*from);
  set(cx, imports, "h", made);
  RootedObject exports(cx, new_instance(cx, code, imports));
  return Function(root(get(cx, exports, "f")), std::move(type));
}

}  // namespace

void Linker::define(std::string_view module, std::string_view name, Extern value) {
  // try_emplace leaves an existing entry as it is, so a second definition throws and the first one
  // stays.
  auto [at, added] = values_.try_emplace({std::string(module), std::string(name)}, std::move(value));
  if (!added)
    throw Error("import of `" + std::string(name) + "` from `" + std::string(module) + "` defined twice");
}

const Extern* Linker::find(std::string_view module, std::string_view name) const {
  auto found = values_.find({std::string(module), std::string(name)});
  return found == values_.end() ? nullptr : &found->second;
}

// The first store starts the engine, through root_runtime().
Store::Store(const Settings& settings, void* data)
    : settings_(settings), context_(std::make_unique<Context>(root_runtime(), settings, data)) {}

Store::~Store() = default;

void Store::stop() { context_->stop(); }

void Store::collect() { JS_GC(context_->cx()); }

Instance Store::instantiate(const Module& module, const Linker& linker) {
  JSContext* cx = context_->cx();
  RootedObject imports(cx, new_record(cx));
  std::string_view last_module;  // imports of one module mostly stand together
  RootedObject from(cx);
  for (const auto& [module_name, name, type] : module.imports()) {
    const std::string full_name = "`" + module_name + "::" + name + "`";
    const Extern* found = linker.find(module_name, name);
    if (!found) throw Error("unknown import: " + full_name + " has not been defined");
    if (!fits(type, *found)) throw Error("incompatible import type for " + full_name);
    if (!from || module_name != last_module) {
      // Modules may come interleaved: for imports of "a", "b", "a" the third finds the record made
      // for the first, where a new one would drop its entries.
      from = get(cx, imports, module_name);
      if (!from) {
        from = new_record(cx);
        RootedValue value(cx, JS::ObjectValue(*from));
        set(cx, imports, module_name, value);
      }
      last_module = module_name;
    }
    RootedValue value(cx, JS::ObjectValue(*to_object(cx, *found)));
    set(cx, from, name, value);
  }
  RootedObject code(cx, module.code().code->createObject(cx));
  if (!code) throw_failure(cx);
  // The instance keeps the module, whose interface Instance::find needs for names and types.
  return Instance(root(new_instance(cx, code, imports)), module);
}

Memory Store::memory(const SharedMemory& shared) { return Memory(root(shared.handle().in(context_->cx()))); }

Table Store::new_table(const TableType& type) {
  // "anyfunc" is the JavaScript interface's name for funcref.
  const char* element = type.element == Type::externref ? "externref" : "anyfunc";
  return Table(root(Description(context_->cx()).add(type.size).add("element", element).construct("Table")));
}

Global Store::new_global(const GlobalType& type, Word word) {
  // Types missing here make names.at throw before the engine is asked.
  static const std::map<Type, const char*> names = {
      {Type::i32, "i32"}, {Type::i64, "i64"}, {Type::f32, "f32"}, {Type::f64, "f64"}};
  JSContext* cx = context_->cx();
  Description description(cx);
  description.add("value", names.at(type.value)).add("mutable", type.changes);
  JS::RootedValueArray<2> arguments(cx);
  arguments[0].setObject(*description.object());
  to_value(cx, type.value, word, arguments[1]);
  return Global(root(construct(cx, "Global", arguments)), type);
}

Function Store::new_missing_function(const FunctionType& type, std::string message) {
  // The function holds the address of this string, so the string must stay where it is while the
  // function can be called. The error appears only at a call, not at linking.
  const std::string& kept = context_->missing.emplace_back(std::move(message));
  return with_type(*context_, type, native_function(context_->cx(), refuse_call, &kept));
}

}  // namespace kivo::engine
