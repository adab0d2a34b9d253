#include "runtime/engine/context.h"

#include <js/Exception.h>
#include <js/Interrupt.h>
#include <js/friend/ErrorMessages.h>

namespace kivo::engine {
namespace {

constexpr size_t most_heap = 64 << 20;  // of the engine's own objects

// The engine also asks for reasons of its own. False, with no exception pending, ends
// the guest past any handler that it has.
bool keep_running(JSContext*) { return !Context::current().stopped(); }

}  // namespace

Context::Context(JSRuntime* parent, const Settings& settings, void* data) : data(data) {
  if (parent) alive_.emplace();
  cx_ = JS_NewContext(most_heap, parent);
  if (!cx_) fail("no memory for another thread");
  current_ = this;
  sigset_t wakes;
  sigemptyset(&wakes);
  sigaddset(&wakes, wake_signal);
  pthread_sigmask(SIG_UNBLOCK, &wakes, nullptr);
  JS_SetNativeStackQuota(cx_, settings.guest_stack);
  JS_AddInterruptCallback(cx_, keep_running);
  JS_SetFutexCanWait(cx_);  // else guests may not sleep in memory.atomic.wait
  // The optimising compiler alone: full speed from the first call, nothing compiled
  // again in the background, and code that can be saved.
  JS::ContextOptionsRef(cx_).setWasmBaseline(false).setWasmExceptions(settings.exceptions);
  js::UseInternalJobQueues(cx_);  // for compiling from a stream
  if (!JS::InitSelfHostedCode(cx_)) fail("no built-in code");

  static const JSClass global = {"global", JSCLASS_GLOBAL_FLAGS, &JS::DefaultGlobalClassOps, {}, {}, {}};
  JS::RealmOptions options;
  options.creationOptions().setSharedMemoryAndAtomicsEnabled(settings.threads);
  global_.init(cx_, JS_NewGlobalObject(cx_, &global, nullptr, JS::FireOnNewGlobalHook, options));
  if (!global_) fail("no memory for another thread");
  realm_.emplace(cx_, global_);
  // Made at the first look. A memory that arrives from another thread before that would
  // have no members, not even its buffer.
  get(cx_, global_, "WebAssembly");
}

Context::~Context() {
  if (stopped()) stop_interrupting(*this);
  typed.clear();
  realm_.reset();
  global_.reset();
  JS_DestroyContext(cx_);
  current_ = nullptr;
}

void Context::stop() {
  stopped_ = true;
  keep_interrupting(*this);
}

std::shared_ptr<Object::Root> root(JSObject* object) {
  return std::make_shared<Object::Root>(Context::current().cx(), object);
}

void throw_failure(JSContext* cx) {
  if (!JS_IsExceptionPending(cx)) {
    auto thrown = std::exchange(Context::current().thrown, nullptr);
    if (thrown) std::rethrow_exception(thrown);
    throw Stopped();
  }
  RootedValue thrown(cx);
  JS_GetPendingException(cx, &thrown);
  JS_ClearPendingException(cx);
  RootedObject object(cx, thrown.isObject() ? &thrown.toObject() : nullptr);
  const JSErrorReport* report = object ? JS_ErrorFromException(cx, object) : nullptr;
  if (!report) throw Trap(Trap::Kind::other, object ? "uncaught exception" : "out of memory");
  static const std::map<unsigned, Trap::Kind> kinds = {
      {JSMSG_WASM_UNREACHABLE, Trap::Kind::unreachable},
      {JSMSG_WASM_OUT_OF_BOUNDS, Trap::Kind::out_of_bounds},
      {JSMSG_OVER_RECURSED, Trap::Kind::stack_overflow},
  };
  auto kind = kinds.find(report->errorNumber);
  throw Trap(kind == kinds.end() ? Trap::Kind::other : kind->second, report->message().c_str());
}

}  // namespace kivo::engine
