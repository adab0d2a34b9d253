/*
 * Runs the HTTP front and the database ports on one loop, with one Signal that tells both to end.
 * `stop` lets the requests in progress finish and then reports it; the destructor waits for the
 * database's clients, but no longer than `last_words`.
 */
#include "runtime/proxy/proxies.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <utility>

#include "common/async/loops.h"
#include "runtime/proxy/front.h"

namespace kivo::proxy {

// How long clients have to take what the database told them at its end.
constexpr std::chrono::seconds last_words{1};

struct Proxies::State {
  explicit State(Ports ports)
      : server(loops, front(std::move(ports.routes), std::move(ports.desktop_token), stop),
               {.only_loopback = false, .http2 = true, .head_size = 64 * 1024}) {
    server.serve(std::move(ports.http));
    serve_sql_ports(std::move(ports.sql), loops.next(), tasks, stop);
  }

  Task<> drain(std::function<void()> drained) {
    co_await server.stop();
    drained();
  }

  // Signal and loops stand before the server, whose initializer uses them.
  Signal stop;
  Loops loops{1, "proxy"};
  http::Server server;
  Tasks tasks;
};

Proxies::Proxies(Ports ports) : state_(std::make_unique<State>(std::move(ports))) {}

Proxies::~Proxies() {
  state_->stop.raise();
  state_->loops.run(state_->tasks.stop(last_words));
}

void Proxies::stop(std::function<void()> drained) {
  state_->stop.raise();
  // `drain` works on the State without owning it, so the Proxies must live until `drained` is
  // called.
  boost::asio::co_spawn(state_->loops.next(), state_->drain(std::move(drained)), boost::asio::detached);
}

}  // namespace kivo::proxy
