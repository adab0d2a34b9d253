/*
 * Carries names, numbers and descriptions between C++ and the engine's JavaScript interface.
 * Description collects properties in a record and hands it to a constructor of the WebAssembly
 * object; to_value and to_word_slowly translate between a Word's raw bits and JavaScript values
 * according to a Type. The engine reports failure by its return value, which these functions turn
 * into a C++ exception through throw_failure. Objects come back as bare pointers, so a caller must
 * root them before anything else allocates.
 */
#include <bit>

#include "runtime/engine/context.h"

namespace kivo::engine {
namespace {

// Takes the length from the view, so the name needs no terminating zero.
void name_id(JSContext* cx, std::string_view name, JS::MutableHandleId id) {
  RootedValue text(cx);
  JSString* made = JS_NewStringCopyUTF8N(cx, JS::UTF8Chars(name.data(), name.size()));
  if (!made) throw_failure(cx);
  text.setString(made);
  if (!JS_ValueToId(cx, text, id)) throw_failure(cx);
}

}  // namespace

JSObject* get(JSContext* cx, HandleObject object, std::string_view name) {
  JS::RootedId id(cx);
  name_id(cx, name, &id);
  RootedValue value(cx);
  if (!JS_GetPropertyById(cx, object, id, &value)) throw_failure(cx);
  // A missing property and one that holds no object both give null; only a failed lookup throws.
  return value.isObject() ? &value.toObject() : nullptr;
}

void set(JSContext* cx, HandleObject object, std::string_view name, JS::HandleValue value) {
  JS::RootedId id(cx);
  name_id(cx, name, &id);
  // Defines instead of assigning, so no setter or inherited property can interfere.
  if (!JS_DefinePropertyById(cx, object, id, value, JSPROP_ENUMERATE)) throw_failure(cx);
}

JSObject* construct(JSContext* cx, const char* kind, const JS::HandleValueArray& arguments) {
  RootedObject global(cx, JS::CurrentGlobalOrNull(cx)), library(cx, get(cx, global, "WebAssembly")), made(cx);
  RootedValue constructor(cx, JS::ObjectValue(*get(cx, library, kind)));
  if (!JS::Construct(cx, constructor, arguments, &made)) throw_failure(cx);
  return made;
}

JSObject* new_record(JSContext* cx) {
  // Without a prototype the record inherits nothing. Otherwise an import module named "toString"
  // would seem to have a record already when instantiate looks for it.
  JSObject* made = JS_NewObjectWithGivenProto(cx, nullptr, nullptr);
  if (!made) throw_failure(cx);
  return made;
}

Description::Description(JSContext* cx) : cx_(cx), object_(cx, new_record(cx)) {}

Description& Description::add(const char* name, double number) {
  RootedValue value(cx_, JS::NumberValue(number));
  set(cx_, object_, name, value);
  return *this;
}

Description& Description::add(const char* name, bool flag) {
  RootedValue value(cx_, JS::BooleanValue(flag));
  set(cx_, object_, name, value);
  return *this;
}

Description& Description::add(const char* name, const char* text) {
  JSString* made = JS_NewStringCopyZ(cx_, text);
  if (!made) throw_failure(cx_);
  RootedValue value(cx_, JS::StringValue(made));
  set(cx_, object_, name, value);
  return *this;
}

Description& Description::add(const Limits& limits) {
  add("initial", double(limits.minimum));
  // Limits of 1 to 4 give initial 1 and maximum 4; without a maximum only "initial" is set.
  return limits.maximum ? add("maximum", double(*limits.maximum)) : *this;
}

JSObject* Description::construct(const char* kind) const {
  RootedValue value(cx_, JS::ObjectValue(*object_));
  return engine::construct(cx_, kind, JS::HandleValueArray(value));
}

void call_method(JSContext* cx, HandleObject object, const char* name, const JS::HandleValueArray& arguments,
                 JS::MutableHandleValue result) {
  if (!JS_CallFunctionName(cx, object, name, arguments, result)) throw_failure(cx);
}

void to_value(JSContext* cx, Type type, Word word, JS::MutableHandleValue value) {
  switch (type) {
    case Type::i32:
      // The upper half of the word is dropped: 0xffffffff becomes -1.
      value.setInt32(int32_t(word));
      break;
    case Type::i64: {
      // A double is exact only up to 2^53, so an i64 travels as a BigInt. A word of all ones
      // becomes -1, and ToBigInt64 gives the same bits back.
      JS::BigInt* number = JS::NumberToBigInt(cx, int64_t(word));
      if (!number) throw_failure(cx);
      value.setBigInt(number);
      break;
    }
    // Some of a guest's many NaNs would look like pointers to the engine.
    case Type::f32:
      value.set(JS::CanonicalizedDoubleValue(std::bit_cast<float>(uint32_t(word))));
      break;
    case Type::f64:
      value.set(JS::CanonicalizedDoubleValue(std::bit_cast<double>(word)));
      break;
    default:
      throw Error("only numbers pass between host and guests");
  }
}

Word to_word_slowly(Type type, const JS::Value& value) {
  switch (type) {
    case Type::i64:
      return Word(JS::ToBigInt64(value.toBigInt()));
    case Type::f32:
      // The bits of the float fill the low 32 and the upper half is zero: 1.0 gives 0x3f800000.
      return std::bit_cast<uint32_t>(float(value.toNumber()));
    case Type::f64:
      return std::bit_cast<Word>(value.toNumber());
    default:
      return 0;
  }
}

}  // namespace kivo::engine
