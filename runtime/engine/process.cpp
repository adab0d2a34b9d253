// The engine as the process has it: its first context, with the thread that keeps it.
#include <js/BuildId.h>
#include <link.h>
#include <stdlib.h>
#include <sys/resource.h>

#include <cstring>
#include <limits>
#include <set>

#include "common/mutex.h"
#include "common/thread.h"
#include "runtime/engine/context.h"

namespace kivo::engine {
namespace {

// 8 MiB, for the engine's own thread and for each job thread. guest_stack is set to half of it, 4
// MiB, so native frames keep the rest.
constexpr size_t stack = 8 << 20;

// With less address space than this the engine moves a memory that grows, while host
// functions use it.
constexpr rlim_t least_address_space = rlim_t(1) << 43;

// Compares the hard limit with 8 TiB; "unlimited" is the largest rlim_t and passes. It runs in
// live(), so its error travels through failure_ to whoever constructs Root.
void check_address_space() {
  rlimit limit;
  if (!getrlimit(RLIMIT_AS, &limit) && limit.rlim_max < least_address_space)
    throw Error("guests can't run with so little address space: raise the limit (ulimit -v)");
}

// Two builds of the engine may have one version, so the library's own mark is added.
bool append_build_id(JS::BuildIdCharVector* id) {
  const char* version = JS_GetImplementationVersion();
  if (!id->append(version, strlen(version))) return false;
  // A result other than 0 ends the walk, so the -1 of a failed append makes the whole function
  // return false.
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

// One thread owns the engine's first context and runs the jobs sent to it. The constructor, the
// callers and the thread itself all wait on the one condition, so each change wakes everybody. The
// thread holds lock_ except while it waits, even during a job, and a job that called on_root would
// wait for itself forever.
class Root {
 public:
  Root() {
    // Leaving main with the engine alive would crash in its own clean-up.
    static const int registered = on_exit(leave, nullptr);
    if (registered) fail("no memory");
    // Fails if the process is already ending, and keeps Alive::end() from succeeding until the
    // thread is up.
    Alive starting;
    thread_ = Thread("engine", std::bind_front(&Root::live, this), stack);
    Lock lock(lock_);
    while (!runtime_ && !failure_) changed_.wait(lock);
    if (failure_) std::rethrow_exception(failure_);
    running_ = this;
  }

  JSRuntime* runtime() const { return runtime_; }

  void run(const std::function<void(JSContext*)>& job) {
    // One caller owns job_ and failure_ from handing over the job to taking its outcome, so a
    // failure can't reach somebody else's call.
    Lock one_at_a_time(callers_);
    Lock lock(lock_);
    job_ = &job;
    changed_.notify_all();
    while (job_) changed_.wait(lock);
    if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
  }

  void interrupt(Context& context) {
    Lock lock(lock_);
    interrupted_.insert(&context);
    changed_.notify_all();
  }
  // The thread signals contexts with lock_ held, so once this returns it no longer touches this
  // one. It must therefore be called before the context is destroyed.
  void forget(Context& context) {
    Lock lock(lock_);
    interrupted_.erase(&context);
  }

 private:
  void live() {
    // Its helper threads inherit this mask: signals are for the process's own threads.
    sigset_t mask;
    sigfillset(&mask);
    for (int fault : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP}) sigdelset(&mask, fault);
    pthread_sigmask(SIG_BLOCK, &mask, nullptr);

    Lock lock(lock_);
    try {
      check_address_space();
      // The handler has nothing to do: its arrival alone makes a blocking system call return with
      // EINTR.
      struct sigaction action = {};  // without SA_RESTART
      action.sa_handler = [](int) {};
      sigaction(wake_signal, &action, nullptr);
      JS::SetProcessBuildIdOp(append_build_id);
      if (!JS_Init()) fail("not started");
      // Local to the try block, so it is destroyed before JS_ShutDown, which needs all contexts
      // gone.
      Context first(nullptr, {.guest_stack = stack / 2, .threads = true, .exceptions = true}, nullptr);
      runtime_ = JS_GetRuntime(first.cx());
      changed_.notify_all();
      while (!ending_) {
        if (interrupted_.empty())
          changed_.wait(lock);
        else
          changed_.wait_until(lock, std::chrono::steady_clock::now() + std::chrono::milliseconds(10));
        for (Context* context : interrupted_) {
          JS_RequestInterruptCallback(context->cx());
          pthread_kill(context->thread(), wake_signal);
        }
        if (job_) do_job(first.cx());
      }
    } catch (...) {
      failure_ = std::current_exception();
      changed_.notify_all();
      return;
    }
    JS_ShutDown();
  }

  void do_job(JSContext* cx) REQUIRES(lock_) {
    try {
      (*job_)(cx);
    } catch (...) {
      failure_ = std::current_exception();
    }
    job_ = nullptr;
    changed_.notify_all();
  }

  static void leave(int status, void*) {
    if (!Alive::end()) {  // guests run: their code can't be taken away from under them
      fflush(nullptr);
      _exit(status);
    }
    if (running_) running_->stop();
  }

  void stop() {
    {
      // Released before the join, since the thread needs this lock to wake and see ending_.
      Lock lock(lock_);
      ending_ = true;
      changed_.notify_all();
    }
    thread_.join();
  }

  static inline Root* running_ = nullptr;
  Mutex callers_, lock_;
  ConditionVariable changed_;
  JSRuntime* runtime_ = nullptr;  // the same ever after the constructor
  const std::function<void(JSContext*)>* job_ GUARDED_BY(lock_) = nullptr;
  std::exception_ptr failure_ GUARDED_BY(lock_);
  std::set<Context*> interrupted_ GUARDED_BY(lock_);
  bool ending_ GUARDED_BY(lock_) = false;
  Thread thread_;
};

Root& the_root() {
  static Root* root = new Root;  // never destroyed: leave() stops it
  return *root;
}

}  // namespace

std::atomic<int> Alive::count = 0;

// After end() the count is about minus 2^30, so count++ still finds a negative number when several
// threads try at once. The step is then undone and the construction fails.
Alive::Alive() {
  if (count++ >= 0) return;
  --count;
  fail("ended with the process");
}

// Succeeds only from exactly 0: with 2 alive the exchange fails and the count stays 2.
bool Alive::end() {
  int none = 0;
  return count.compare_exchange_strong(none, std::numeric_limits<int>::min() / 2);
}

JSRuntime* root_runtime() { return the_root().runtime(); }

void on_root(const std::function<void(JSContext*)>& job) { the_root().run(job); }

void keep_interrupting(Context& context) { the_root().interrupt(context); }
void stop_interrupting(Context& context) { the_root().forget(context); }

void on_new_thread(Settings settings, const std::function<void(JSContext*)>& job) {
  settings.guest_stack = stack / 2;
  JSRuntime* parent = root_runtime();
  std::exception_ptr failure;
  // An exception must not leave a thread's body, so failure carries it out. The join below comes
  // before the read and keeps the captured references valid.
  auto body = [&] {
    try {
      Context context(parent, settings, nullptr);
      job(context.cx());
    } catch (...) {
      failure = std::current_exception();
    }
  };
  Thread("engine-job", body, stack).join();
  if (failure) std::rethrow_exception(failure);
}

std::string build_id() {
  root_runtime();  // sets what the engine builds the mark from
  JS::BuildIdCharVector id;
  if (!JS::GetOptimizedEncodingBuildId(&id)) fail("no memory");
  return {id.begin(), id.end()};
}

}  // namespace kivo::engine
