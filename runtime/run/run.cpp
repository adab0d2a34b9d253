/*
 * Carries one run from start to exit status: it starts the services, hands them to the supervisor,
 * and feeds that with reasons to end. Signals are one such reason, and for a desktop run the input
 * from the application is another. Everything shares one event loop, which the supervisor drives.
 */
#include "runtime/run/run.h"

#include <boost/asio/buffer.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/signal_set.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <csignal>

#include "runtime/run/start.h"
#include "runtime/run/supervisor.h"

namespace kivo::run {
namespace {

namespace asio = boost::asio;

// It waits again after each signal, so that a second one reaches the supervisor too.
Task<> pass_on(asio::signal_set& signals, Supervisor& supervisor) {
  while (true) supervisor.end(co_await signals.async_wait(asio::use_awaitable));
}

// The application closes its end to stop us. Should it send anything, that counts as well.
Task<> stop_at_end(asio::posix::stream_descriptor& input, Supervisor& supervisor) {
  // A byte, the end of input and a read error all lead to the same SIGTERM, so neither the byte
  // nor the error is looked at.
  char byte;
  boost::system::error_code any;
  co_await input.async_read_some(asio::buffer(&byte, 1), asio::redirect_error(asio::use_awaitable, any));
  supervisor.end(SIGTERM);
}

}  // namespace

int serve(const Options& options, const Database& database, std::optional<Desktop> desktop) {
  asio::io_context loop;
  // Registered before the services start, so that an early Ctrl-C is kept until the loop runs
  // instead of killing the process at once.
  asio::signal_set signals(loop, SIGINT, SIGTERM);
  std::optional<DesktopSettings> settings;
  std::optional<Fd> readiness;
  asio::posix::stream_descriptor input(loop);
  if (desktop) {
    settings = std::move(desktop->settings);
    readiness = std::move(desktop->readiness);
    input.assign(desktop->input.release());
  }

  Supervisor supervisor(loop, start(loop.get_executor(), options, database, settings), std::move(readiness));
  asio::co_spawn(loop, pass_on(signals, supervisor), asio::detached);
  // Moving its members out has left the optional itself engaged, so this still tells a desktop
  // run.
  if (desktop) asio::co_spawn(loop, stop_at_end(input, supervisor), asio::detached);
  return supervisor.run();
}

}  // namespace kivo::run
