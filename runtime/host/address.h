// An address on the network: IPv4 or IPv6, with a port.
#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace kivo::host {

// In the machine's own form: `&any` and `size()` go into its calls.
struct Address {
  union {
    sockaddr any;
    sockaddr_in v4;
    sockaddr_in6 v6 = {};
  };

  static Address loopback(uint16_t port);  // 127.0.0.1

  // Of neither kind is an address of another family, or none at all.
  bool is_v4() const { return any.sa_family == AF_INET; }
  bool is_v6() const { return any.sa_family == AF_INET6; }

  socklen_t size() const { return is_v4() ? sizeof v4 : sizeof v6; }
  uint16_t port() const { return ntohs(is_v4() ? v4.sin_port : v6.sin6_port); }
  Address with_port(uint16_t port) const;

  // "127.0.0.1:80" and "[::1]:80".
  std::string text() const;
  static std::optional<Address> parse(std::string_view text);

  // "127.0.0.1" and "::1", with port 0.
  static std::optional<Address> parse_host(std::string_view text);

  bool operator==(const Address& other) const;
};

// Of a socket. Both throw an Errno. The Unix socket "FOLDER/80" passes for port 80 of 127.0.0.1.
Address local_address(int socket);
Address peer_address(int socket);

}  // namespace kivo::host
