#include "runtime/engine/context.h"

#include <js/BuildId.h>
#include <js/Exception.h>
#include <js/Interrupt.h>
#include <js/friend/ErrorMessages.h>
#include <link.h>
#include <stdlib.h>

#include <bit>
#include <condition_variable>
#include <cstring>
#include <mutex>

#include "common/thread.h"

namespace kivo::engine {
namespace {

constexpr size_t most_heap = 64 << 20;  // of the engine's own objects, for each context

[[noreturn]] void fail(const char* what) { throw Error(std::string("the WebAssembly engine has ") + what); }

// The engine also asks for reasons of its own. False, with no exception pending, ends
// the guest past any handler that it has.
bool keep_running(JSContext*) { return !Context::current().stopped(); }

// Two builds of the engine may have one version, so the library's own mark is added.
bool append_build_id(JS::BuildIdCharVector* id) {
  const char* version = JS_GetImplementationVersion();
  if (!id->append(version, strlen(version))) return false;
  return dl_iterate_phdr(
             [](dl_phdr_info* library, size_t, void* given) {
               auto* id = static_cast<JS::BuildIdCharVector*>(given);
               if (!strstr(library->dlpi_name, "mozjs")) return 0;
               for (int i = 0; i < library->dlpi_phnum; ++i) {
                 const auto& segment = library->dlpi_phdr[i];
                 if (segment.p_type != PT_NOTE) continue;
                 const char* notes = reinterpret_cast<const char*>(library->dlpi_addr + segment.p_vaddr);
                 if (!id->append(notes, segment.p_memsz)) return -1;
               }
               return 0;
             },
             id) == 0;
}

// The engine's first context, with the thread that keeps it.
class Root {
 public:
  Root()
      : thread_(
            "engine", [this] { live(); }, 8 << 20) {
    std::unique_lock lock(lock_);
    changed_.wait(lock, [&] { return runtime_ || failure_; });
    if (failure_) std::rethrow_exception(failure_);
    // Leaving main with the engine alive would crash in its own clean-up.
    on_exit([](int status, void* root) { static_cast<Root*>(root)->leave(status); }, this);
  }

  JSRuntime* runtime() const { return runtime_; }

  void run(const std::function<void(JSContext*)>& job) {
    std::lock_guard one_at_a_time(callers_);
    std::unique_lock lock(lock_);
    job_ = &job;
    changed_.notify_all();
    changed_.wait(lock, [&] { return !job_; });
    if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
  }

  // An interruption that comes just before a guest falls asleep doesn't wake it. So each
  // is repeated for a second.
  void interrupt(Context& context) {
    std::lock_guard lock(lock_);
    interruptions_left_[&context] = 100;
    changed_.notify_all();
  }
  void forget(Context& context) {
    std::lock_guard lock(lock_);
    interruptions_left_.erase(&context);
  }

 private:
  void live() {
    // Its helper threads inherit this mask: signals are for the process's own threads.
    sigset_t mask;
    sigfillset(&mask);
    for (int fault : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP}) sigdelset(&mask, fault);
    pthread_sigmask(SIG_BLOCK, &mask, nullptr);

    std::unique_lock lock(lock_);
    try {
      JS::SetProcessBuildIdOp(append_build_id);
      if (!JS_Init()) fail("not started");
      Context first(nullptr, {.guest_stack = 1 << 20, .threads = true, .exceptions = true}, nullptr);
      runtime_ = JS_GetRuntime(first.cx());
      changed_.notify_all();
      while (!ending_) {
        if (interruptions_left_.empty())
          changed_.wait(lock);
        else
          changed_.wait_for(lock, std::chrono::milliseconds(10));
        repeat_interruptions();
        if (job_) do_job(first.cx());
      }
    } catch (...) {
      failure_ = std::current_exception();
      changed_.notify_all();
      return;
    }
    JS_ShutDown();
  }

  void repeat_interruptions() {
    for (auto entry = interruptions_left_.begin(); entry != interruptions_left_.end();) {
      auto& [context, left] = *entry;
      JS_RequestInterruptCallback(context->cx());
      entry = --left ? std::next(entry) : interruptions_left_.erase(entry);
    }
  }

  void do_job(JSContext* cx) {
    try {
      (*job_)(cx);
    } catch (...) {
      failure_ = std::current_exception();
    }
    job_ = nullptr;
    changed_.notify_all();
  }

  void leave(int status) {
    if (Alive::count) {  // guests run: their code can't be taken away from under them
      fflush(nullptr);
      _exit(status);
    }
    {
      std::lock_guard lock(lock_);
      ending_ = true;
      changed_.notify_all();
    }
    thread_.join();
  }

  std::mutex callers_, lock_;
  std::condition_variable changed_;
  JSRuntime* runtime_ = nullptr;
  const std::function<void(JSContext*)>* job_ = nullptr;
  std::exception_ptr failure_;
  std::map<Context*, int> interruptions_left_;
  bool ending_ = false;
  Thread thread_;
};

Root& the_root() {
  static Root* root = new Root;  // never destroyed: leave() stops it
  return *root;
}

}  // namespace

std::atomic<int> Alive::count = 0;

JSRuntime* root_runtime() { return the_root().runtime(); }

void on_root(const std::function<void(JSContext*)>& job) { the_root().run(job); }

void on_new_thread(Settings settings, const std::function<void(JSContext*)>& job) {
  settings.guest_stack = 4 << 20;  // half of the thread's
  std::exception_ptr failure;
  JSRuntime* parent = root_runtime();
  Thread(
      "engine-job",
      [&] {
        try {
          Context context(parent, settings, nullptr);
          job(context.cx());
        } catch (...) {
          failure = std::current_exception();
        }
      },
      8 << 20)
      .join();
  if (failure) std::rethrow_exception(failure);
}

Context::Context(JSRuntime* parent, const Settings& settings, void* data)
    : data(data), cx_(JS_NewContext(most_heap, parent)) {
  if (!cx_) fail("no memory for another thread");
  if (parent) alive_.emplace();
  current_ = this;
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
  if (stopped()) the_root().forget(*this);
  typed.clear();
  realm_.reset();
  global_.reset();
  JS_DestroyContext(cx_);
  current_ = nullptr;
}

void Context::stop() {
  stopped_ = true;
  the_root().interrupt(*this);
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

namespace {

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
  return value.isObject() ? &value.toObject() : nullptr;
}

void set(JSContext* cx, HandleObject object, std::string_view name, JS::HandleValue value) {
  JS::RootedId id(cx);
  name_id(cx, name, &id);
  if (!JS_DefinePropertyById(cx, object, id, value, JSPROP_ENUMERATE)) throw_failure(cx);
}

JSObject* construct(JSContext* cx, const char* kind, const JS::HandleValueArray& arguments) {
  RootedObject global(cx, JS::CurrentGlobalOrNull(cx)), library(cx, get(cx, global, "WebAssembly")), made(cx);
  RootedValue constructor(cx, JS::ObjectValue(*get(cx, library, kind)));
  if (!JS::Construct(cx, constructor, arguments, &made)) throw_failure(cx);
  return made;
}

JSObject* new_record(JSContext* cx) {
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
      value.setInt32(int32_t(word));
      break;
    case Type::i64: {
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
      return std::bit_cast<uint32_t>(float(value.toNumber()));
    case Type::f64:
      return std::bit_cast<Word>(value.toNumber());
    default:
      return 0;
  }
}

std::string build_id() {
  root_runtime();  // sets what the engine builds the mark from
  JS::BuildIdCharVector id;
  if (!JS::GetOptimizedEncodingBuildId(&id)) fail("no memory");
  return {id.begin(), id.end()};
}

}  // namespace kivo::engine
