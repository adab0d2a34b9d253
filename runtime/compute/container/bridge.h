// Connections between two sockets, one of which leads into a container. For this room.
#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <chrono>

#include "common/async/task.h"

namespace kivo::compute {

using Tcp = boost::asio::ip::tcp;

// What can be seen of a connection from outside.
struct Traffic {
  std::chrono::steady_clock::time_point last = std::chrono::steady_clock::now();
  bool asked = true;  // the client has spoken last, and waits for an answer

  // Whether nothing moves on it, and nobody waits for anything.
  bool quiet() const;
};

// Copies both ways until both sides have ended; the end of one way is passed on, and a break breaks both.
Task<> join(Tcp::socket& client, Tcp::socket& service, Traffic& traffic);

// Ends a connection so that the other side sees an error and not an end.
void reset(Tcp::socket& socket);

}  // namespace kivo::compute
