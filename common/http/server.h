// An HTTP server.
//
//   http::Router router;
//   router.on("GET", "/projects/{id}", [manager](http::Request& request) -> Task<http::Response> {
//     co_return http::reply(200, co_await manager->describe(request.parameter("id")), "application/json");
//   });
//   http::Server server(runtime, router);
//   server.serve(http::Listener({"127.0.0.1", 54330}));
//   ...
//   co_await server.stop(10s);
//
// What is broken or could be read in two ways (two lengths, folded headers, bare line feeds) is refused
// before a handler sees it, as are heads that are too long or too slow. Only several `Host` headers come
// through: who relies on the host counts them.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "common/async/loops.h"
#include "common/fd.h"
#include "common/http/router.h"

namespace kivo::http {

// A bound socket. Clients may connect from now on; they are served once a server has it.
class Listener {
 public:
  explicit Listener(const Address& address);  // port 0: any free one. Throws Error
  explicit Listener(Fd socket);               // bound before, for instance by another process

  const Address& address() const { return address_; }
  Fd release() { return std::move(socket_); }

 private:
  Fd socket_;
  Address address_;
};

// A free port of 127.0.0.1 for who needs the same one again and again: the system lends it to no program that
// asks for any. 0 when there is none that `suits`.
std::uint16_t lasting_port(const std::function<bool(std::uint16_t)>& suits = {});

// For whom a connection is held, of all that a server answers for, and by whom. Both are empty before the
// first request.
struct Holder {
  std::string target, client;
  bool operator==(const Holder&) const = default;
};

struct ServerOptions {
  std::size_t connections = 16384;    // of each listener; a new one takes the place of an idle or stalled one
  bool only_loopback = true;          // others are closed at once
  bool http2 = false;                 // also for clients who begin with HTTP/2, without TLS
  std::size_t head_size = 32 * 1024;  // a longer request head gets 431
  Duration head_time = std::chrono::seconds(20);  // for the head to arrive, else 408
  Duration idle_time = std::chrono::minutes(2);   // between requests, and for a body that has stalled

  // Asked about each new connection. Whom it gives a text gets that with 403, and is never served.
  std::function<std::string(const Address& client, const Address& listener)> refuse = {};

  // Who holds the connection from which the request came. When there is no room for another, the client with
  // the most connections gives way, of the target with the most: first an idle one, else his oldest.
  std::function<Holder(const Request&)> holder = {};
};

class Server {
 public:
  Server(Loops& loops, const Handler& handler, const ServerOptions& options = {});
  Server(const Server&) = delete;
  ~Server();  // closes everything at once, without waiting: handlers may run on until stop() says otherwise

  // May be called several times. An error when accepting never ends a listener.
  void serve(Listener listener);

  // Closes the listeners and idle connections, lets requests in progress finish for `grace` at most, then
  // aborts the rest. Returns when no handler runs any more.
  Task<> stop(Duration grace = std::chrono::seconds(10));

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace kivo::http
