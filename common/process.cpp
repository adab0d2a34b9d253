#include "common/process.h"

#include <fcntl.h>
#include <grp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <future>
#include <memory>

#include "common/error.h"
#include "common/thread.h"

namespace kivo {
namespace {

// All that the child needs between its first breath and the program, made before: it
// shares our memory until then, so it must not allocate, lock or throw.
struct Plan {
  const char* program;
  const char* directory;  // null: ours
  char* const* arguments;
  char* const* environment;
  std::vector<std::pair<int, int>> descriptors;  // the child's number, ours
  bool session, ignores_stop_signals, dies_with_us;
  const Account* account;
  pid_t parent;
  int failure;  // the end of a pipe that tells errno
};

bool place_descriptors(Plan& plan) {
  // First out of each other's way, then each to its number; all else closes on exec.
  int above = plan.failure;
  for (auto [target, source] : plan.descriptors) above = std::max(above, target);
  const int failure = fcntl(plan.failure, F_DUPFD_CLOEXEC, above + 1);
  if (failure < 0) return false;
  plan.failure = failure;
  for (auto& [target, source] : plan.descriptors)
    if ((source = fcntl(source, F_DUPFD_CLOEXEC, above + 1)) < 0) return false;
  if (syscall(SYS_close_range, 0, ~0U, CLOSE_RANGE_CLOEXEC) < 0) return false;
  for (auto [target, source] : plan.descriptors)
    if (dup2(source, target) < 0) return false;
  return true;
}

// The system calls themselves: the library's functions would change our threads, too.
bool become(const Account& account) {
  return syscall(SYS_setgroups, 0, nullptr) == 0 && syscall(SYS_setgid, account.group) == 0 &&
         syscall(SYS_setuid, account.user) == 0;
}

// No handler of ours may run in the child, and what our programs ignore for their own sake
// is the child's again. So is what we may stop it with, which shells ignore for programs in the
// background. What the user had us ignore (nohup) stays so.
void reset_signals(bool ignore_stop) {
  for (int number = 1; number < NSIG; ++number) {
    struct sigaction action;
    if (sigaction(number, nullptr, &action) < 0 || action.sa_handler == SIG_DFL) continue;
    const bool resets = number == SIGPIPE || number == SIGXFSZ || number == SIGINT || number == SIGTERM;
    if (action.sa_handler == SIG_IGN && !resets) continue;
    action = {};
    sigaction(number, &action, nullptr);
  }
  if (ignore_stop)
    for (int number : {SIGINT, SIGTERM}) std::signal(number, SIG_IGN);
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);
}

[[noreturn]] void become_program(Plan& plan) {
  bool ok = (!plan.session || setsid() >= 0) && place_descriptors(plan) &&
            (!plan.directory || chdir(plan.directory) == 0) && (!plan.account || become(*plan.account));
  // Changing the user would have undone this.
  if (ok && plan.dies_with_us) {
    ok = prctl(PR_SET_PDEATHSIG, SIGKILL) == 0;
    if (getppid() != plan.parent) _exit(127);
  }
  if (ok) {
    restore_descriptor_limit();
    reset_signals(plan.ignores_stop_signals);
    execve(plan.program, plan.arguments, plan.environment);
  }
  int reason = errno;
  (void)!write(plan.failure, &reason, sizeof reason);
  _exit(127);
}

// The child borrows this thread's stack until it runs the program: nothing else may
// happen in this function.
[[gnu::noinline]] pid_t split(Plan& plan) {
  pid_t child = vfork();
  if (child == 0) become_program(plan);
  return child;
}

std::vector<char*> pointers(std::vector<std::string>& texts) {
  std::vector<char*> result;
  for (std::string& text : texts) result.push_back(text.data());
  result.push_back(nullptr);
  return result;
}

pid_t spawn(const Command& command) {
  std::vector<std::string> arguments = {command.program.string()}, environment;
  arguments.insert(arguments.end(), command.arguments.begin(), command.arguments.end());
  for (const auto& [name, value] : command.environment) environment.push_back(name + "=" + value);
  std::vector<char*> argument_pointers = pointers(arguments), environment_pointers = pointers(environment);

  Fd null(open("/dev/null", O_RDWR | O_CLOEXEC));
  if (!null) throw Error::system("cannot open the null device");
  std::map<int, int> descriptors = command.descriptors;
  for (int standard : {0, 1, 2}) descriptors.emplace(standard, null.get());

  Pipe failure = make_pipe();
  Plan plan = {
      .program = command.program.c_str(),
      .directory = command.directory.empty() ? nullptr : command.directory.c_str(),
      .arguments = argument_pointers.data(),
      .environment = environment_pointers.data(),
      .descriptors = {descriptors.begin(), descriptors.end()},
      .session = command.session,
      .ignores_stop_signals = command.ignores_stop_signals,
      .dies_with_us = command.dies_with_us,
      .account = command.account ? &*command.account : nullptr,
      .parent = getpid(),
      .failure = failure.write.get(),
  };
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  pid_t child = split(plan);
  int reason = errno;
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  failure.write.reset();
  std::string what = "cannot run " + command.program.string();
  if (child < 0) throw Error::system(what, reason);

  ssize_t count;
  while ((count = read(failure.read.get(), &reason, sizeof reason)) < 0 && errno == EINTR) {
  }
  if (count != 0) {
    waitpid(child, nullptr, 0);
    throw Error::system(what, reason);
  }
  return child;
}

// The system takes the end of the thread that started a child for the end of its parent.
// So these are started by a thread that lives as long as the process.
pid_t spawn_for_life(const Command& command) {
  using Job = std::packaged_task<pid_t()>;
  static const Fd jobs = [] {
    Pipe pipe = make_pipe();
    Thread("children", [jobs = pipe.read.release()] {
      for (Job* next; read(jobs, &next, sizeof next) == sizeof next;) (*std::unique_ptr<Job>(next))();
    }).detach();
    return std::move(pipe.write);
  }();
  auto job = std::make_unique<Job>([&] { return spawn(command); });
  std::future<pid_t> child = job->get_future();
  Job* address = job.get();
  if (write(jobs.get(), &address, sizeof address) < 0) throw Error::system("cannot start a child");
  job.release();
  return child.get();
}

// Asking leaves the child a zombie, so that its identifier isn't given to another.
std::optional<ExitStatus> end_of(pid_t id, int options) {
  siginfo_t info = {};
  while (waitid(P_PID, id, &info, WEXITED | WNOWAIT | options) < 0)
    if (errno != EINTR) throw Error::system("cannot learn how a child ended");
  if (!info.si_pid) return std::nullopt;
  if (info.si_code == CLD_EXITED) return ExitStatus{.code = info.si_status};
  return ExitStatus{.signal = info.si_status, .core_dumped = info.si_code == CLD_DUMPED};
}

}  // namespace

std::map<std::string, std::string> own_environment() {
  std::map<std::string, std::string> variables;
  for (char** entry = environ; *entry; ++entry) {
    std::string_view text = *entry;
    size_t end = text.find('=');
    if (end != text.npos) variables.emplace(text.substr(0, end), text.substr(end + 1));
  }
  return variables;
}

static rlimit first_limit;  // zero until it's raised

void allow_many_descriptors() {
  rlimit limit;
  if (first_limit.rlim_max || getrlimit(RLIMIT_NOFILE, &limit) < 0) return;
  const rlimit most = {limit.rlim_max, limit.rlim_max};
  if (setrlimit(RLIMIT_NOFILE, &most) == 0) first_limit = limit;
}

void restore_descriptor_limit() {
  if (first_limit.rlim_max) setrlimit(RLIMIT_NOFILE, &first_limit);
}

bool are_descriptors_scarce() {
  rlimit limit;
  const Fd next(dup(STDERR_FILENO));  // the lowest number that is free
  if (!next) return errno == EMFILE || errno == ENFILE;
  return getrlimit(RLIMIT_NOFILE, &limit) == 0 && rlim_t(next.get()) >= limit.rlim_cur / 2;
}

Pipe make_pipe() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) < 0) throw Error::system("cannot make a pipe");
  return {Fd(ends[0]), Fd(ends[1])};
}

std::string ExitStatus::text() const {
  if (!signal) return "exit status: " + std::to_string(code);
  const char* name = sigabbrev_np(signal);
  return "signal: " + std::to_string(signal) + (name ? " (SIG" + std::string(name) + ")" : "") +
         (core_dumped ? " (core dumped)" : "");
}

Child start(const Command& command) {
  Child child;
  child.id_ = command.dies_with_us ? spawn_for_life(command) : spawn(command);
  child.leads_group_ = command.session;
  child.exit_ = Fd(int(syscall(SYS_pidfd_open, child.id_, 0)));  // closes on exec
  if (!child.exit_) throw Error::system("cannot watch " + command.program.string());
  return child;
}

Child::Child(Child&& other) noexcept
    : id_(std::exchange(other.id_, 0)), leads_group_(other.leads_group_), exit_(std::move(other.exit_)) {}

Child& Child::operator=(Child&& other) noexcept {
  Child old(std::move(*this));
  id_ = std::exchange(other.id_, 0);
  leads_group_ = other.leads_group_;
  exit_ = std::move(other.exit_);
  return *this;
}

Child::~Child() {
  if (!id_) return;
  kill();
  while (waitpid(id_, nullptr, 0) < 0 && errno == EINTR) {
  }
}

std::optional<ExitStatus> Child::status() const { return end_of(id_, WNOHANG); }

ExitStatus Child::wait() const { return *end_of(id_, 0); }

Task<ExitStatus> Child::ended() const {
  namespace asio = boost::asio;
  pid_t id = id_;  // this object may move meanwhile
  int exit = fcntl(exit_.get(), F_DUPFD_CLOEXEC, 0);
  if (exit < 0) throw Error::system("cannot wait for a child");
  asio::posix::stream_descriptor descriptor(co_await asio::this_coro::executor, exit);
  while (true) {
    co_await descriptor.async_wait(asio::posix::stream_descriptor::wait_read, asio::use_awaitable);
    if (auto status = end_of(id, WNOHANG)) co_return *status;  // else the loop woke us for another's news
  }
}

void Child::signal(int number) const {
  if (id_) ::kill(id_, number);
}

void Child::kill() const {
  if (id_) ::kill(leads_group_ ? -id_ : id_, SIGKILL);
}

}  // namespace kivo
