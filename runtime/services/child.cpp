#include "runtime/services/child.h"

#include <unistd.h>

#include <boost/asio/buffer.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <cerrno>
#include <utility>

#include "common/error.h"
#include "common/files.h"
#include "common/process.h"
#include "common/text.h"

namespace kivo::services {
namespace {

// The program on disk, or the one that runs when an update has replaced that.
std::filesystem::path own_program() {
  const std::filesystem::path self = "/proc/self/exe";
  std::error_code error;
  std::filesystem::path program = std::filesystem::read_symlink(self, error);
  return !error && std::filesystem::exists(program, error) ? program : self;
}

std::string configuration_text(const Environment& configuration) {
  std::string text;
  for (const auto& [name, value] : configuration) {
    if (name.empty() || (name + value).find('\0') != std::string::npos)
      throw Error("a guest's setting is empty or holds a zero byte");
    text.append(name).push_back('\0');
    text.append(value).push_back('\0');
  }
  text.push_back('\0');
  return text;
}

}  // namespace

struct GuestChild::Process {
  Child child;
  Fd control;
  std::function<void(End)> ended;  // empty once the guest is nobody's any more
  std::function<void(Report)> hear;
};

Task<> GuestChild::watch(std::shared_ptr<Process> process) {
  co_await boost::asio::post(boost::asio::use_awaitable);  // a launch has returned before its guest ends
  ExitStatus status = co_await process->child.ended();
  process->control.reset();
  if (process->ended)
    std::exchange(process->ended, {})({.code = status.signal ? 128 + status.signal : status.code});
}

Task<> GuestChild::listen(std::shared_ptr<Process> process, Fd reports) {
  namespace asio = boost::asio;
  asio::posix::stream_descriptor pipe(co_await asio::this_coro::executor, reports.release());
  boost::system::error_code error;
  for (char report;;) {
    co_await pipe.async_read_some(asio::buffer(&report, 1), asio::redirect_error(asio::use_awaitable, error));
    if (error) co_return;
    if (process->hear) process->hear(Report(report));
  }
}

GuestChild::GuestChild(Executor loop, const ChildPlan& plan, std::function<void(End)> ended)
    : process_(std::make_shared<Process>()) {
  std::string configuration = configuration_text(plan.configuration);
  Pipe input = make_pipe();
  Command command{.program = own_program(),
                  .environment = own_environment(),
                  .descriptors = plan.descriptors,
                  .ignores_stop_signals = true};
  if (plan.cache_dir) command.arguments = {"--cache-dir", *plan.cache_dir};
  command.arguments.insert(command.arguments.end(), plan.command.begin(), plan.command.end());
  for (const auto& [name, value] : plan.variables) command.environment[name] = value;
  command.descriptors.insert({{0, input.read.get()}, {1, STDOUT_FILENO}, {2, STDERR_FILENO}});
  Pipe reports;
  if (plan.reports >= 0) {
    reports = make_pipe();
    command.descriptors[plan.reports] = reports.write.get();
  }

  process_->child = start(command);
  process_->control = std::move(input.write);
  process_->ended = std::move(ended);
  input.read.reset();
  try {
    files::write(process_->control, configuration);
  } catch (const Error& error) {
    if (error.number() != EPIPE) throw;  // it has ended already, which will be told
  }
  boost::asio::co_spawn(loop, watch(process_), boost::asio::detached);
  if (reports.read)
    boost::asio::co_spawn(loop, listen(process_, std::move(reports.read)), boost::asio::detached);
}

GuestChild::~GuestChild() {
  process_->ended = nullptr;
  process_->hear = nullptr;
  process_->control.reset();
  process_->child.kill();
}

pid_t GuestChild::id() const { return process_->child.id(); }

void GuestChild::ask(Request request) {
  char byte = static_cast<char>(request);
  // A child that has ended doesn't care, and one that doesn't read for so long has enough to do.
  if (process_->control) [[maybe_unused]]
    ssize_t written = ::write(process_->control.get(), &byte, 1);
}

void GuestChild::on_report(std::function<void(Report)> hear) { process_->hear = std::move(hear); }

void GuestChild::stop(int) { process_->control.reset(); }

void GuestChild::kill() { process_->child.kill(); }

Launch in_child(Executor loop, ChildPlan plan) {
  return [=](std::function<void(End)> ended) {
    return std::make_unique<GuestChild>(loop, plan, std::move(ended));
  };
}

Environment read_configuration(const Fd& input) {
  auto read_text = [&] {
    std::string text = read_through(input, '\0', SIZE_MAX);
    if (!text.ends_with('\0')) throw Error("environment cut short");
    text.pop_back();
    if (!is_utf8(text)) throw Error("the configuration is not UTF-8");
    return text;
  };
  Environment configuration;
  for (std::string name = read_text(); !name.empty(); name = read_text())
    configuration.emplace_back(std::move(name), read_text());
  return configuration;
}

std::string read_through(const Fd& input, char last, size_t limit) {
  std::string text;
  while (text.size() < limit && !text.ends_with(last)) {
    char byte;
    const ssize_t count = ::read(input.get(), &byte, 1);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) throw Error::system("cannot read the input");
    if (count == 0) break;
    text.push_back(byte);
  }
  return text;
}

}  // namespace kivo::services
