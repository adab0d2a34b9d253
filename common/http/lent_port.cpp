#include "common/http/lent_port.h"

#include <cerrno>

#include "common/async/signal.h"
#include "common/error.h"
#include "common/http/socket.h"
#include "common/print.h"

namespace kivo::http {
namespace {

using namespace std::chrono_literals;

bool has_listener(const Address& address) {
  const auto endpoint = to_any_endpoint(address);
  const Fd socket(::socket(endpoint.protocol().family(), SOCK_STREAM | SOCK_CLOEXEC, 0));
  const timeval patience = {.tv_sec = 1, .tv_usec = 0};  // as one with too much to do says nothing
  ::setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
  return ::connect(socket.get(), endpoint.data(), endpoint.size()) == 0 || errno != ECONNREFUSED;
}

}  // namespace

Task<Listener> listen(Address address) {
  const auto end = std::chrono::steady_clock::now() + 65s;
  for (bool told = false;; told = true) {
    try {
      co_return Listener(address);
    } catch (const Error& error) {
      if (error.number() != EADDRINUSE || std::chrono::steady_clock::now() > end || has_listener(address))
        throw;
    }
    if (!told)
      print_line(
          "Another program is using port " + std::to_string(address.port) +
          " for a moment. You needn't do anything: the start goes on by itself once the port is free, or "
          "says within a minute that it can't");
    co_await sleep_for(500ms);
  }
}

}  // namespace kivo::http
