#include "runtime/run/run.h"

#include <boost/asio/buffer.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/signal_set.hpp>
#include <csignal>

#include "runtime/run/start.h"
#include "runtime/run/supervisor.h"

namespace kivo::run {
namespace {

void pass_on(boost::asio::signal_set& signals, Supervisor& supervisor) {
  signals.async_wait([&](boost::system::error_code error, int signal) {
    if (error) return;
    supervisor.end(signal);
    pass_on(signals, supervisor);
  });
}

}  // namespace

int serve(const Options& options, const Database& database, std::optional<Desktop> desktop) {
  boost::asio::io_context loop;
  boost::asio::signal_set signals(loop, SIGINT, SIGTERM);
  std::optional<DesktopSettings> settings;
  std::optional<Fd> readiness;
  boost::asio::posix::stream_descriptor input(loop);
  if (desktop) {
    settings = std::move(desktop->settings);
    readiness = std::move(desktop->readiness);
    input.assign(desktop->input.release());
  }

  Supervisor supervisor(loop, start(loop.get_executor(), options, database, settings), std::move(readiness));
  pass_on(signals, supervisor);
  char byte;  // whatever comes, or the end, stops the run
  if (desktop)
    input.async_read_some(boost::asio::buffer(&byte, 1), [&](auto, size_t) { supervisor.end(SIGTERM); });
  return supervisor.run();
}

}  // namespace kivo::run
