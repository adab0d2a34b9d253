#include "runtime/proxy/proxies.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <utility>

#include "common/async/loops.h"
#include "runtime/proxy/front.h"

namespace kivo::proxy {

struct Proxies::State {
  explicit State(Ports ports)
      : server(loops, front(std::move(ports.routes), std::move(ports.desktop_token), stop),
               {.only_loopback = false, .http2 = true, .head_size = 64 * 1024}) {
    server.serve(std::move(ports.http));
    if (ports.postgres)
      tasks.start(loops.next(), "database port", serve_postgres_port(std::move(*ports.postgres), stop));
  }

  Task<> drain(std::function<void()> drained) {
    co_await server.stop();
    co_await tasks.join();
    drained();
  }

  Signal stop;
  Loops loops{1, "proxy"};
  http::Server server;
  Tasks tasks;
};

Proxies::Proxies(Ports ports) : state_(std::make_unique<State>(std::move(ports))) {}

Proxies::~Proxies() { state_->stop.raise(); }

void Proxies::stop(std::function<void()> drained) {
  state_->stop.raise();
  boost::asio::co_spawn(state_->loops.next(), state_->drain(std::move(drained)), boost::asio::detached);
}

}  // namespace kivo::proxy
