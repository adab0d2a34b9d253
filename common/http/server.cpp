#include "common/http/server.h"

#include <atomic>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <random>

#include "common/async/lock.h"
#include "common/async/signal.h"
#include "common/error.h"
#include "common/http/connection.h"
#include "common/mutex.h"
#include "common/print.h"
#include "common/process.h"

namespace kivo::http {

using asio::ip::tcp;

Listener::Listener(const Address& address) {
  const auto endpoint = to_any_endpoint(address);
  const int family = endpoint.protocol().family();
  socket_ = Fd(::socket(family, SOCK_STREAM | SOCK_CLOEXEC, 0));
  int on = 1;
  bool ready =
      socket_ && ::setsockopt(socket_.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) == 0 &&
      (family != AF_INET6 || ::setsockopt(socket_.get(), IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on) == 0) &&
      ::bind(socket_.get(), endpoint.data(), endpoint.size()) == 0 && ::listen(socket_.get(), SOMAXCONN) == 0;
  // Thousands of short connections take all that the system lends, and keep them for a minute.
  const std::uint16_t other = !ready && errno == EADDRINUSE && address.port == 0 ? lasting_port() : 0;
  if (other != 0) {
    *this = Listener({address.host, other});
    return;
  }
  if (!ready) throw Error::system("Cannot listen on " + address.text());
  address_ = address;
  if (!address.is_unix()) *this = Listener(std::move(socket_));
}

Listener::Listener(Fd socket) : socket_(std::move(socket)) {
  tcp::endpoint endpoint;
  socklen_t size = endpoint.capacity();
  if (::getsockname(socket_.get(), endpoint.data(), &size) != 0)
    throw Error::system("Not a listening socket");
  endpoint.resize(size);
  address_ = to_address(endpoint);
}

std::uint16_t lasting_port(const std::function<bool(std::uint16_t)>& suits) {
  for (int attempt = 0; attempt < 100; ++attempt) {
    const std::uint16_t port = 10'000 + std::random_device()() % 20'000;
    if (suits && !suits(port)) continue;
    try {
      Listener free({"127.0.0.1", port});
      return port;
    } catch (const Error&) {  // another program's
    }
  }
  return 0;
}

struct Server::State : std::enable_shared_from_this<State> {
  std::vector<std::shared_ptr<Shard>> shards;
  const std::shared_ptr<Holders> holders = std::make_shared<Holders>();
  std::size_t turn = 0;  // whose the next connection is
  Tasks listeners;

  Mutex mutex;
  Condition ended GUARDED_BY(mutex);
  std::size_t connections GUARDED_BY(mutex) = 0;

  // Counts a connection for as long as it exists, for its listener too.
  std::shared_ptr<void> place(const std::shared_ptr<std::atomic<std::size_t>>& of_listener) {
    ++*of_listener;
    Lock lock(mutex);
    ++connections;
    return std::shared_ptr<void>(this, [state = shared_from_this(), of_listener](void*) {
      --*of_listener;
      Lock lock(state->mutex);
      if (--state->connections == 0) state->ended.notify_all();
    });
  }

  Task<> all_ended() {
    Lock lock(mutex);
    while (connections > 0) co_await ended.wait(lock);
  }

  void each_shard(void (Shard::*action)()) {
    for (auto& shard : shards) asio::post(shard->thread, [shard, action] { (*shard.*action)(); });
  }

  // Makes room for one more. False if nobody can give way.
  Task<bool> make_room() {
    const std::optional<Holder> greatest = holders->greatest();
    if (greatest && co_await end_one(greatest)) co_return true;
    co_return co_await end_one({});
  }

  Task<bool> end_one(std::optional<Holder> holder) {
    const auto end = [](std::shared_ptr<Shard> shard, std::optional<Holder> holder) -> Task<bool> {
      co_return shard->end_one(holder);
    };
    for (std::size_t i = 0; i < shards.size(); ++i) {
      const auto& shard = shards[(turn + i) % shards.size()];
      // To abort that from here would touch what its own thread may just have dropped; and it ends at once.
      if (co_await asio::co_spawn(
              shard->thread, end(shard, holder),
              asio::bind_cancellation_slot(asio::cancellation_slot(), asio::use_awaitable)))
        co_return true;
    }
    co_return false;
  }

  static Task<> accept(std::shared_ptr<State> state, Listener listener);
};

Task<> Server::State::accept(std::shared_ptr<State> state, Listener listener) {
  const Address address = listener.address();
  tcp::acceptor acceptor(co_await asio::this_coro::executor, to_endpoint(address).protocol(),
                         listener.release().release());
  constexpr std::size_t most_refused = 64;  // at a time
  auto open = std::make_shared<std::atomic<std::size_t>>(0);
  auto refused = std::make_shared<std::atomic<std::size_t>>(0);
  boost::system::error_code last_error;
  while (true) {
    auto& shard = state->shards[state->turn++ % state->shards.size()];
    tcp::endpoint peer;
    auto [error, socket] =
        co_await acceptor.async_accept(shard->thread, peer, asio::as_tuple(asio::use_awaitable));
    if (error == asio::error::connection_aborted) continue;
    if (error == asio::error::operation_aborted) co_return;
    if (error) {
      // Descriptors may be exhausted: the listener outlives that.
      if (error != last_error)
        print_line("Can't accept connections on " + address.text() + ": " + error.message());
      last_error = error;
      co_await sleep_for(std::chrono::milliseconds(50));
      continue;
    }
    last_error = {};
    const ServerOptions& options = shard->options;
    const Address client = to_address(peer);
    if (options.only_loopback && !client.is_loopback()) continue;
    std::string refusal = options.refuse ? options.refuse(client, address) : "";
    if (socket.remote_endpoint(error); error) continue;  // gone: that may be about who got its port since
    const auto& alike = refusal.empty() ? open : refused;
    bool room = *alike < (refusal.empty() ? options.connections : most_refused);
    if (!room && refusal.empty()) room = co_await state->make_room();
    while (room && are_descriptors_scarce()) room = refusal.empty() && co_await state->make_room();
    if (!room) continue;
    boost::system::error_code ignored;
    socket.non_blocking(true, ignored);
    socket.set_option(tcp::no_delay(true), ignored);
    asio::post(shard->thread, [shard, socket = std::move(socket), client, place = state->place(alike),
                               refusal = std::move(refusal)]() mutable {
      shard->serve(std::move(socket), client, std::move(place), std::move(refusal));
    });
  }
}

Server::Server(Loops& loops, const Handler& handler, const ServerOptions& options)
    : state_(std::make_shared<State>()) {
  for (std::size_t i = 0; i < loops.size(); ++i) {
    state_->shards.push_back(std::make_shared<Shard>(loops.thread(i), handler, options, state_->holders));
  }
}

Server::~Server() {
  state_->listeners.abort();
  state_->each_shard(&Shard::abort);
}

void Server::serve(Listener listener) {
  std::string name = "Listener " + listener.address().text();
  state_->listeners.start(state_->shards.front()->thread, name, State::accept(state_, std::move(listener)));
}

Task<> Server::stop(Duration grace) {
  auto state = state_;
  co_await state->listeners.stop();
  state->each_shard(&Shard::stop);
  try {
    co_return co_await at_most(grace, state->all_ended());
  } catch (const Error& error) {
    if (error.code() != "timed_out") throw;
  }
  state->each_shard(&Shard::abort);
  co_await state->all_ended();
}

}  // namespace kivo::http
