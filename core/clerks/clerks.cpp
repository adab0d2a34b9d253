#include "core/clerks/clerks.h"

#include <sys/socket.h>
#include <unistd.h>

#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <fstream>
#include <map>
#include <vector>

#include "common/async/blocking.h"
#include "common/async/loops.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/beside.h"
#include "common/clock.h"
#include "common/error.h"
#include "common/http/files.h"
#include "common/mutex.h"
#include "common/process.h"
#include "common/text.h"

namespace kivo::clerks {
namespace asio = boost::asio;
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto longest_wait = 60s;
constexpr std::size_t much_memory = 64 << 20, longest_text = 64 << 20;

struct Process {
  Child child;
  Fd socket;
};

Process begin(const std::string& name) {
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0)
    throw Error::system("cannot make a pair of sockets");
  Fd ours(ends[0]), theirs(ends[1]);
  return {start({.program = beside(name.c_str()),
                 .arguments = {},
                 .environment = {},
                 .descriptors = {{2, 2}, {clerk::socket_number, theirs.get()}},
                 .ignores_stop_signals = true,
                 .dies_with_us = true}),
          std::move(ours)};
}

// Whether it's there, and hasn't kept much of what it took for its last question.
bool can_wait(const Process& process) {
  std::size_t size = 0, resident = 0, shared = 0;
  std::ifstream("/proc/" + std::to_string(process.child.id()) + "/statm") >> size >> resident >> shared;
  return size > 0 && (resident - shared) * std::size_t(::getpagesize()) < much_memory;
}

// A process ends on a thread of its own: with all its memory, that takes its time.
Task<> end(Process process) {
  co_await blocking([&] { process.child = {}; });
}

// The next message, once it's there.
Task<clerk::Message> receive(const Process& process) {
  struct Socket {  // which stays the process's own
    ~Socket() { stream.release(); }
    asio::posix::stream_descriptor stream;
  } socket{{co_await asio::this_coro::executor, process.socket.get()}};
  while (true) {
    co_await socket.stream.async_wait(asio::posix::stream_descriptor::wait_read, asio::use_awaitable);
    if (auto message = clerk::receive(process.socket, false)) co_return std::move(*message);
  }
}

// Throws the error whose messages these are, outermost first.
[[noreturn]] void refuse(std::string_view chain, const std::string& code, int most_causes = 20) {
  const std::string message(cut(chain, '\0'));
  if (chain.empty() || most_causes == 0) throw Error(message, code);
  within(message, [&] { refuse(chain, code, most_causes - 1); });
  std::abort();  // never reached
}

}  // namespace

struct Clerks::State {
  explicit State(std::string program) : program(std::move(program)) {}

  struct Waiting {
    Process process;
    Clock::time_point since;
  };

  std::optional<Process> find(const std::string& project) {
    Lock lock(mutex);
    for (auto& processes = waiting[project]; !processes.empty();) {
      Process process = std::move(processes.back().process);
      processes.pop_back();
      if (!process.child.status()) return process;
    }
    return std::nullopt;
  }

  // Has the process wait for the next question.
  static void keep(const std::shared_ptr<State>& state, const std::string& project, const Executor& where,
                   Process process) {
    Lock lock(state->mutex);
    if (state->stopped) return state->tasks.start(where, "ending a clerk", end(std::move(process)));
    state->waiting[project].push_back({std::move(process), Clock::now()});
    if (!std::exchange(state->tidying, true)) state->tasks.start(where, "waiting clerks", tidy(state));
  }

  // Ends those that have waited for long, for as long as there are any.
  static Task<> tidy(std::weak_ptr<State> clerks) {
    while (true) {
      co_await sleep_for(longest_wait / 6);
      const auto state = clerks.lock();
      if (!state) co_return;
      std::vector<Waiting> old = state->take_waiting(Clock::now() - longest_wait);
      co_await blocking([&] { old.clear(); });
      Lock lock(state->mutex);
      if (state->waiting.empty()) {
        state->tidying = false;
        co_return;
      }
    }
  }

  // Those that have waited since then or longer.
  std::vector<Waiting> take_waiting(Clock::time_point since) {
    std::vector<Waiting> taken;
    Lock lock(mutex);
    for (auto& [project, processes] : waiting)
      while (!processes.empty() && processes.front().since <= since) {
        taken.push_back(std::move(processes.front()));
        processes.erase(processes.begin());
      }
    std::erase_if(waiting, [](const auto& entry) { return entry.second.empty(); });
    return taken;
  }

  // Ends one that hasn't come to its answer, and has another one see to what it has left.
  static Task<> abandon(std::shared_ptr<State> clerks, std::string project, Process process,
                        std::string leavings, std::shared_ptr<void> /* place */) {
    co_await blocking([&] {
      process.child = {};
      try {
        while (const auto message = clerk::receive(process.socket, false))  // which nobody has read yet
          if (message->name == clerk::Leavings::name) leavings = message->record;
      } catch (const Error&) {  // that was all
      }
    });
    if (leavings.empty()) co_return;
    Clerk next = co_await take(clerks, std::move(project), nullptr);
    co_await outcome(next.settle(std::move(leavings)));
  }

  static Task<Clerk> take(std::shared_ptr<State> clerks, std::string project, std::shared_ptr<void> place);

  const std::string program;
  Mutex mutex;
  std::map<std::string, std::vector<Waiting>> waiting
      GUARDED_BY(mutex);  // by project, those of longest first
  bool tidying GUARDED_BY(mutex) = false, stopped GUARDED_BY(mutex) = false;
  Tasks tasks, endings;
};

struct Clerk::Work {
  ~Work() {
    if (process && !busy && !project.empty() && can_wait(*process))
      Clerks::State::keep(clerks, project, where, std::move(*process));
    else if (process)
      abandon();
  }

  void abandon() {
    Process old = std::move(*std::exchange(process, std::nullopt));
    clerks->endings.start(where, "ending a clerk",
                          Clerks::State::abandon(clerks, project, std::move(old),
                                                 busy ? std::move(leavings) : "", std::move(place)));
  }

  std::shared_ptr<Clerks::State> clerks;
  std::string project;
  std::shared_ptr<void> place;
  Executor where;
  std::optional<Process> process;
  bool busy = false;          // with a question
  std::string leavings = {};  // of that, as it has told
};

Clerk::Clerk(std::unique_ptr<Work> work) : work_(std::move(work)) {}
Clerk::Clerk(Clerk&&) noexcept = default;
Clerk::~Clerk() = default;

// What comes back in the end.
Task<clerk::Message> Clerk::answer(Work& work) {
  constexpr int most_told = 1000;  // while it works
  for (int i = 0; i < most_told; i++) {
    clerk::Message message = co_await receive(*work.process);
    if (message.name != clerk::Leavings::name) co_return message;
    work.leavings = std::move(message.record);
  }
  throw Error("A clerk answers nothing", "closed");
}

Task<> Clerk::settle(std::string leavings) {
  co_await ask(clerk::Leavings::name, std::move(leavings), "", 10s);
}

Task<std::pair<std::string, http::Body>> Clerk::ask(std::string name, std::string record, std::string text,
                                                    Duration time) {
  Work& work = *work_;
  if (!work.process) throw Error("This clerk has gone", "too_much");
  work.busy = true;
  work.leavings.clear();
  clerk::Message message;
  try {
    const auto send = [&] { clerk::send(work.process->socket, name, record, text); };
    text.size() > clerk::long_text ? co_await blocking(send) : send();
    text = std::string();  // the clerk has it
    message = co_await at_most(time, answer(work));
  } catch (const Error& error) {
    if (error.code() != "closed" && error.code() != "timed_out") throw;
    work.abandon();
    if (error.code() == "timed_out")
      throw Error("This took longer than " + time_span(time) + " and was ended", "too_much");
    throw Error("The process that worked on this has ended, most likely for want of memory", "too_much");
  }
  work.busy = false;
  if (message.name == "refusal") refuse(message.text, message.record);
  http::Body body = message.file ? http::file_body(std::move(message.file)) : std::move(message.text);
  body.limit(longest_text);
  co_return std::pair(std::move(message.record), std::move(body));
}

Clerks::Clerks(std::string program) : state_(std::make_shared<State>(std::move(program))) {}
Clerks::~Clerks() = default;

Task<Clerk> Clerks::take(std::string project, std::shared_ptr<void> place) {
  return State::take(state_, std::move(project), std::move(place));
}

Task<Clerk> Clerks::State::take(std::shared_ptr<State> clerks, std::string project,
                                std::shared_ptr<void> place) {
  auto process = clerks->find(project);
  if (!process) process = co_await blocking([&] { return begin(clerks->program); });
  co_return Clerk(std::unique_ptr<Clerk::Work>(new Clerk::Work{
      clerks, std::move(project), std::move(place), co_await asio::this_coro::executor, std::move(process)}));
}

Task<> Clerks::stop() {
  const auto state = state_;
  {
    Lock lock(state->mutex);
    state->stopped = true;
  }
  co_await state->endings.join();
  auto waiting = state->take_waiting(Clock::now());
  co_await blocking([&] { waiting.clear(); });
  co_await state->tasks.stop();
}

}  // namespace kivo::clerks
