// What this room's files share: the engine as the process has it, and as one thread has
// it. Only this room includes the engine's headers, and only through here.
//
// The engine's collector moves objects, and any allocation may start it. So whatever
// comes as a JSObject* or JS::Value goes into a Rooted at once.
#pragma once

#include <js/ArrayBuffer.h>
#include <js/BigInt.h>
#include <js/CallAndConstruct.h>
#include <js/ContextOptions.h>
#include <js/Initialization.h>
#include <js/SharedArrayBuffer.h>
#include <js/StructuredClone.h>
#include <js/WasmModule.h>
#include <jsapi.h>
#include <jsfriendapi.h>
#include <pthread.h>

#include <atomic>
#include <csignal>
#include <deque>
#include <exception>
#include <functional>
#include <map>
#include <optional>

#include "runtime/engine/engine.h"

namespace kivo::engine {

using JS::HandleObject, JS::RootedObject, JS::RootedValue;

// A thing of the engine that must be gone before the engine stops.
class Alive {
 public:
  Alive();  // throws an Error after end()
  Alive(const Alive&) = delete;
  ~Alive() { --count; }

  // Sees to it that there is none any more. False, and without effect, while there is one.
  static bool end();

 private:
  static std::atomic<int> count;
};

// The first context, which lives on a thread of its own as long as the process. All
// others are its children: they share its built-in code.
JSRuntime* root_runtime();

// Runs `job` there and waits for it. For those who have no context.
void on_root(const std::function<void(JSContext*)>& job);

// Runs `job` on a new thread with a context, and throws what it throws.
void on_new_thread(Settings settings, const std::function<void(JSContext*)>& job);

// Has the context's guest look whether it should stop, and breaks off the system call in which
// its thread may wait. Again and again: what comes just before a thread falls asleep doesn't
// wake it.
void keep_interrupting(Context& context);
void stop_interrupting(Context& context);

constexpr int wake_signal = SIGURG;  // does nothing but that

[[noreturn]] inline void fail(const char* what) {
  throw Error(std::string("the WebAssembly engine has ") + what);
}

// What a thread needs to use the engine. It can have only one at a time.
class Context {
 public:
  // Without a parent it is the first.
  Context(JSRuntime* parent, const Settings& settings, void* data);
  ~Context();

  static Context& current() { return *current_; }  // this thread's
  JSContext* cx() const { return cx_; }
  pthread_t thread() const { return thread_; }

  void stop();  // from any thread
  bool stopped() const { return stopped_.load(std::memory_order_relaxed); }

  void* const data;           // for host functions
  std::exception_ptr thrown;  // by a host function, on its way over the guest's frames

  // Modules that give a host function its type, by that type.
  std::map<std::string, RefPtr<JS::WasmModule>> typed;

  std::deque<std::string> missing;  // what callers of functions learn that aren't there

 private:
  static inline constinit thread_local Context* current_ = nullptr;
  std::atomic<bool> stopped_ = false;
  const pthread_t thread_ = pthread_self();
  std::optional<Alive> alive_;
  JSContext* cx_;
  JS::PersistentRootedObject global_;
  std::optional<JSAutoRealm> realm_;
};

struct Object::Root {
  Root(JSContext* cx, JSObject* object) : object(cx, object) {}
  JS::PersistentRootedObject object;
};
std::shared_ptr<Object::Root> root(JSObject* object);

// A failed call's exception: a Trap, Stopped, or what a host function threw.
[[noreturn]] void throw_failure(JSContext* cx);

// Property access by any name, for objects that need not be plain.
JSObject* get(JSContext* cx, HandleObject object, std::string_view name);
void set(JSContext* cx, HandleObject object, std::string_view name, JS::HandleValue value);

// Without members, not even inherited ones.
JSObject* new_record(JSContext* cx);

// new WebAssembly.KIND(arguments...)
JSObject* construct(JSContext* cx, const char* kind, const JS::HandleValueArray& arguments);

// An object that describes what to construct: {initial: 1, maximum: 2}.
class Description {
 public:
  explicit Description(JSContext* cx);
  Description& add(const char* name, double number);
  Description& add(const char* name, bool flag);
  Description& add(const char* name, const char* text);
  Description& add(const Limits& limits);
  JSObject* object() const { return object_; }
  JSObject* construct(const char* kind) const;

 private:
  JSContext* cx_;
  JS::PersistentRootedObject object_;  // as a Rooted, this could not be a temporary
};

// A static function of WebAssembly or Atomics, or a method of an object.
void call_method(JSContext* cx, HandleObject object, const char* name, const JS::HandleValueArray& arguments,
                 JS::MutableHandleValue result);

// Numbers as the engine passes them.
void to_value(JSContext* cx, Type type, Word word, JS::MutableHandleValue value);
Word to_word_slowly(Type type, const JS::Value& value);
inline Word to_word(Type type, const JS::Value& value) {
  return type == Type::i32 ? uint32_t(value.toInt32()) : to_word_slowly(type, value);
}

// Names the engine's build, its flags and this machine: what precompiled code is bound to.
std::string build_id();

}  // namespace kivo::engine
