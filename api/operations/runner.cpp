#include "api/operations/runner.h"

#include <algorithm>
#include <map>
#include <stdexcept>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/async/writer.h"
#include "common/failures.h"
#include "common/mutex.h"
#include "common/print.h"

namespace kivo::operations {
namespace {

using namespace std::chrono_literals;

// Writes to the journal until it takes the entry: a full disk must not leave an operation
// that seems to run for ever.
Task<> record(std::string id, std::function<void()> write) {
  for (Duration pause = 100ms;; pause = std::min<Duration>(2 * pause, 30s)) {
    try {
      co_return co_await blocking(write);
    } catch (const std::exception& error) {
      if (pause == Duration(100ms)) print_line("Operation " + id + " can't be recorded yet: " + error.what());
    }
    co_await sleep_for(pause);
  }
}

Task<> run(std::shared_ptr<Operations> journal, std::shared_ptr<Writer> phases, std::string id,
           Action action) {
  Json result;
  std::exception_ptr error;
  try {
    // Whoever waits for the action itself wants it to begin, whether or not that can be written.
    co_await outcome(blocking([&] { journal->phase(id, "applying"); }));
    result = co_await action([journal, phases, id](const std::string& phase) {
      // Nobody waits for it, and if it can't be written the next one tells more.
      (void)phases->run([journal, id, phase] { journal->phase(id, phase); });
    });
  } catch (const Error&) {
    error = std::current_exception();
  } catch (const std::runtime_error&) {  // of a store or of the system, which say what is wrong
    error = std::current_exception();
  } catch (const std::exception& unexpected) {
    print_line("Operation " + id + " failed unexpectedly: " + unexpected.what());
    error = std::make_exception_ptr(named_error("unexpected_failure", "; inspect project state"));
  }
  co_await record(id, [&] { error ? journal->fail(id, error) : journal->complete(id, result); });
}

}  // namespace

struct Runner::Running {
  Mutex mutex;
  std::map<std::string, Signal> cancelled GUARDED_BY(mutex);  // by operation
  const std::shared_ptr<Writer> phases = std::make_shared<Writer>("phases");

  static Task<> hold(std::shared_ptr<Running> running, std::string id, Task<> action) {
    co_await std::move(action);
    Lock lock(running->mutex);
    running->cancelled.erase(id);
  }
};

Runner::Runner(Loops& loops, std::shared_ptr<Operations> journal)
    : loops_(loops), journal_(std::move(journal)), running_(std::make_shared<Running>()) {}

Task<bool> Runner::start(std::string key, std::string kind, std::optional<std::string> project, Json request,
                         Action action) {
  if (co_await blocking([&] { return journal_->accept(key, kind, project, request); })) co_return false;
  {
    Lock lock(running_->mutex);
    running_->cancelled[key];
  }
  tasks_.start(loops_.next(), kind + " " + key,
               Running::hold(running_, key, run(journal_, running_->phases, key, std::move(action))));
  co_return true;
}

Signal Runner::cancelled(const std::string& id) const {
  Lock lock(running_->mutex);
  const auto found = running_->cancelled.find(id);
  return found == running_->cancelled.end() ? Signal() : found->second;
}

void Runner::cancel(const std::string& id) const { cancelled(id).raise(); }

Task<> Runner::stop(Duration grace) { co_await tasks_.stop(grace); }

}  // namespace kivo::operations
