/*
 * Passes bytes between a client's socket and one that leads into a container. join runs one copy
 * for each direction and returns when both have ended; both note in the shared Traffic when bytes
 * last came and from which side, which quiet() reads. The sockets and the Traffic belong to the
 * caller and must outlive join.
 */
#include "runtime/compute/container/bridge.h"

#include <array>
#include <boost/asio/buffer.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <string>

namespace kivo::compute {
namespace {

namespace asio = boost::asio;
using boost::system::error_code;

auto into(error_code& error) { return asio::redirect_error(asio::use_awaitable, error); }

// Connections that are idle keep no memory: what comes is passed on from one place for all, and only what the
// other side doesn't take at once is kept.
Task<> copy(Tcp::socket& from, Tcp::socket& to, Traffic& traffic, bool asks) {
  static std::array<char, 65536> place;  // this process has one thread for all connections
  error_code error, ignored;
  while (!error) {
    const size_t size = from.read_some(asio::buffer(place), error);
    if (error == asio::error::would_block) {
      // A wait that succeeds clears `error`, so the loop reads again.
      co_await from.async_wait(Tcp::socket::wait_read, into(error));
    } else if (error == asio::error::eof) {
      to.shutdown(Tcp::socket::shutdown_send, ignored);
      co_return;
    } else if (!error) {
      traffic = {std::chrono::steady_clock::now(), asks};
      const size_t sent = to.write_some(asio::buffer(place, size), error);
      if (error == asio::error::would_block) error = {};
      if (error || sent == size) continue;
      // Another connection may refill `place` during the wait, so the rest is copied out first:
      // with 40000 of 65536 bytes sent, that is 25536.
      const std::string rest(place.data() + sent, size - sent);
      co_await asio::async_write(to, asio::buffer(rest), into(error));
    }
  }
  // Closing both also ends the wait of the copy in the other direction.
  from.close(ignored);
  to.close(ignored);
}

}  // namespace

bool Traffic::quiet() const {
  return !asked && std::chrono::steady_clock::now() - last > std::chrono::milliseconds(20);
}

Task<> join(Tcp::socket& client, Tcp::socket& service, Traffic& traffic) {
  using namespace asio::experimental::awaitable_operators;
  error_code ignored;
  for (Tcp::socket* socket : {&client, &service}) {
    socket->set_option(Tcp::no_delay(true), ignored);
    // Without this, read_some would block the one thread that serves all connections.
    socket->non_blocking(true, ignored);
  }
  co_await (copy(client, service, traffic, true) && copy(service, client, traffic, false));
}

void reset(Tcp::socket& socket) {
  error_code ignored;
  // With a linger time of 0, closing drops unsent data and sends a reset.
  socket.set_option(asio::socket_base::linger(true, 0), ignored);
  socket.close(ignored);
}

}  // namespace kivo::compute
