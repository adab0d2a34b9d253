/*
 * Runs one app in a container, from the host's side. run_container() picks a port that the app can
 * listen on, starts the container and hands it to a Guest, whose coroutines share one loop on one
 * thread. They print the console, wait until the app accepts connections, let clients in and
 * follow requests to sleep or stay awake. However the app comes to its end, the closing console
 * stops the loop, and run() then makes the exit status from the flags.
 */
#include "runtime/compute/container/guest.h"

#include <fcntl.h>
#include <sys/wait.h>

#include <boost/asio/buffer.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/read_until.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>

#include "common/async/signal.h"
#include "common/desktop_protocol.h"
#include "common/error.h"
#include "common/utf8.h"
#include "runtime/compute/container/network.h"
#include "runtime/compute/container/tree.h"

namespace kivo::compute {
namespace {

namespace asio = boost::asio;
using namespace std::chrono_literals;
using boost::system::error_code;
using Clock = std::chrono::steady_clock;

constexpr auto ready_time = 30s;
constexpr auto answer_time = 1s;       // for what is in progress when a sleep is wanted
constexpr auto end_time = 700ms;       // for the app to end by itself
constexpr size_t longest_line = 2800;  // longer ones are printed in pieces

auto into(error_code& error) { return asio::redirect_error(asio::use_awaitable, error); }

// Where to part a line that is too long: between words, so that people find whole ones, or at least not
// within a character.
size_t end_of_piece(std::string_view text) {
  // The text is full here, longest_line bytes without a newline. The cut falls behind the last
  // separator, unless that one stands before shortest_piece.
  if (const size_t last = text.find_last_of(" \t\","); last != text.npos && last >= desktop::shortest_piece)
    return last + 1;
  // Steps back over UTF-8 continuation bytes, four at most, so that other data can't shrink the
  // piece to nothing. When 2800 bytes end with the first two of a three-byte character, size falls
  // to 2799, the lead byte goes too, and 2798 are printed.
  size_t size = text.size();
  while (size > longest_line - 4 && (text[size - 1] & 0xc0) == 0x80) --size;
  return (text[size - 1] & 0xc0) == 0xc0 ? size - 1 : size;
}

class Guest {
 public:
  Guest(GuestPlan plan, Container container, std::uint16_t port)
      : plan_(std::move(plan)), container_(std::move(container)), network_(loop_, container_, plan_, port) {}

  int run() {
    for (auto task : {&Guest::read_console, &Guest::start, &Guest::give_up, &Guest::obey})
      asio::co_spawn(loop_, (this->*task)(), asio::detached);
    // Returns once read_console() stops the loop, so init is reaped only when no coroutine can
    // signal its number any more.
    loop_.run();
    int status = 0;
    while (waitpid(container_.init, &status, 0) < 0 && errno == EINTR) {
    }
    if (ending_) return late_ ? 1 : 0;
    plan_.say("the app ended with " + (WIFSIGNALED(status)
                                           ? "signal " + std::to_string(WTERMSIG(status))
                                           : "status " + std::to_string(WEXITSTATUS(status))));
    return 1;
  }

 private:
  Task<> start() {
    const auto begin = Clock::now();
    co_await network_.ready();
    ready_ = true;
    char seconds[40];
    std::snprintf(seconds, sizeof seconds, "%.2f",
                  std::chrono::duration<double>(Clock::now() - begin).count());
    plan_.say(std::string("the app accepts connections: cold boot ") + seconds + "s");
    plan_.report(services::Report::Ready);
    accept();
  }

  Task<> give_up() {
    co_await sleep_for(ready_time);
    if (ready_ || ending_) co_return;
    plan_.say("the app was not ready in 30s: it must accept connections on port 8080 (or that in PORT)");
    late_ = true;
    end();
  }

  // Whom nobody accepts waits in the queue, which other processes have open too.
  void accept() {
    // A copy of the descriptor: stop_accepting() closes only this one, the socket goes on queueing
    // clients, and accept() can be called again when a sleep is called off.
    listener_.assign(Tcp::v4(), fcntl(plan_.listener.get(), F_DUPFD_CLOEXEC, 0));
    asio::co_spawn(loop_, network_.serve(listener_), asio::detached);
  }
  void stop_accepting() {
    error_code ignored;
    if (listener_.is_open()) listener_.close(ignored);
  }

  Task<> obey() {
    asio::posix::stream_descriptor control(loop_, plan_.control.release());
    error_code error;
    for (services::Request request;;) {
      co_await control.async_read_some(asio::buffer(&request, 1), into(error));
      if (error) break;
      if (request == services::Request::Sleep && !sleepy_) {
        sleepy_ = true;
        asio::co_spawn(loop_, sleep(), asio::detached);
      } else if (request == services::Request::StayAwake && sleepy_ && !ending_) {
        sleepy_ = false;
        // Before the app is ready, start() is still to open the listener; and if sleep() hasn't
        // closed it, it is in use.
        if (ready_ && !listener_.is_open()) accept();
        plan_.say("a request came during the sleep; serving");
        plan_.report(services::Report::Awake);
      }
    }
    end();
  }

  Task<> sleep() {
    const auto latest = Clock::now() + answer_time;
    // Leaving early takes two quiet looks, the second with the listener closed: without clients,
    // the first look closes it and the one 10ms later breaks. After answer_time the app is ended
    // even with clients, and one that isn't ready is ended at once. StayAwake clears sleepy_ and
    // so calls it off.
    while (sleepy_ && ready_ && Clock::now() < latest) {
      if (network_.quiet()) {
        if (!listener_.is_open()) break;
        stop_accepting();  // and look again: someone may just have come in
      }
      co_await sleep_for(10ms);
    }
    if (sleepy_) end();
  }

  void end() {
    if (std::exchange(ending_, true)) return;
    stop_accepting();
    ask_to_end(container_);
    asio::co_spawn(loop_, kill(), asio::detached);
  }
  Task<> kill() {
    co_await sleep_for(end_time);
    ::kill(container_.init, SIGKILL);
  }

  // Prints what the app prints, until nobody is left who could.
  Task<> read_console() {
    asio::posix::stream_descriptor console(loop_, container_.console.release());
    std::string text;
    error_code error;
    while (!error) {
      // What follows the newline stays in text and is searched first the next time, before more is
      // read.
      size_t size = co_await asio::async_read_until(console, asio::dynamic_buffer(text, longest_line), '\n',
                                                    into(error));
      if (error == asio::error::not_found) {
        error = {};
        size = end_of_piece(text);
      } else if (error) {
        size = text.size();
      }
      const std::string_view line = trim_end(std::string_view(text).substr(0, size));
      if (!line.empty()) plan_.say_for_app(std::string(line));
      text.erase(0, size);
    }
    // Coroutines that still sleep or wait would otherwise keep the loop running.
    loop_.stop();
  }

  GuestPlan plan_;
  asio::io_context loop_{1};
  Container container_;
  Network network_;
  Tcp::acceptor listener_{loop_};
  bool ready_ = false, sleepy_ = false, ending_ = false, late_ = false;
};

}  // namespace

void run_container(GuestPlan plan) {
  // A set, as several ways may share a port but need one door. With app_port 8080 and ways on 8080
  // and 8081, the app gets 8082.
  std::set<std::uint16_t> doors;
  for (const Outbound& way : plan.ways) doors.insert(way.port);
  // Nobody can listen where an app reaches others, not even the app itself.
  std::uint16_t port = app_port;
  while (doors.count(port)) ++port;
  Container container = start_container({.tree = tree_of(plan.layer),
                                         .name = plan.name,
                                         .memory_mb = plan.memory_mb,
                                         .port = port,
                                         .doors = doors,
                                         .variables = std::move(plan.variables)});
  _exit(Guest(std::move(plan), std::move(container), port).run());  // what is still open ends with us
}

}  // namespace kivo::compute
