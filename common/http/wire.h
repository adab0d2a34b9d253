// For tests: a client that says exactly what it is told, and a server to say it to.
#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "common/async/loops.h"
#include "common/error.h"
#include "common/fd.h"
#include "common/http/server.h"

namespace kivo::http {

class Wire {
 public:
  explicit Wire(const Address& address) : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in target = {AF_INET, htons(address.port), {htonl(INADDR_LOOPBACK)}, {}};
    timeval patience = {20, 0};
    ::setsockopt(socket_.get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    if (::connect(socket_.get(), reinterpret_cast<sockaddr*>(&target), sizeof target) != 0) {
      throw Error::system("cannot connect");
    }
  }

  // The server may have closed already.
  Wire& send(std::string_view bytes) {
    while (!bytes.empty()) {
      ssize_t count = ::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
      if (count <= 0) break;
      bytes.remove_prefix(count);
    }
    return *this;
  }

  // All up to and with `end`, or up to the end of the connection.
  std::string read(std::string_view end = "") {
    std::string text;
    char byte;
    while ((end.empty() || !text.ends_with(end)) && ::recv(socket_.get(), &byte, 1, 0) == 1) text += byte;
    return text;
  }

  std::string read_exactly(std::size_t size) {
    std::string text(size, '\0');
    text.resize(std::max<ssize_t>(0, ::recv(socket_.get(), text.data(), size, MSG_WAITALL)));
    return text;
  }

  // Whether there is something to read, be it the end.
  bool readable() const {
    char byte;
    return ::recv(socket_.get(), &byte, 1, MSG_PEEK | MSG_DONTWAIT) >= 0;
  }

  void end() { ::shutdown(socket_.get(), SHUT_WR); }
  void close() { socket_.reset(); }

 private:
  Fd socket_;
};

struct TestServer {
  explicit TestServer(const Handler& handler, const ServerOptions& options = {})
      : server(loops, handler, options) {
    Listener listener({"127.0.0.1", 0});
    address = listener.address();
    server.serve(std::move(listener));
  }
  ~TestServer() { loops.run(server.stop({})); }

  Loops loops{2};
  Server server;
  Address address;
};

}  // namespace kivo::http
