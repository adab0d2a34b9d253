#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kivo::http {

struct Address {
  std::string host =
      "127.0.0.1";  // a numeric address, or the folder of a Unix socket that has the port's name
  std::uint16_t port = 0;

  bool is_unix() const { return host.starts_with('/'); }  // out of reach for web pages, and for other users

  std::string text() const;  // "127.0.0.1:54321", "[::1]:54321"
  bool is_loopback() const;  // 127.0.0.0/8, also as an IPv6 address, or ::1
  bool operator==(const Address&) const = default;
};

// As browsers write it in `Host` and `Origin`: "host:81", but "host" for HTTP's own port 80.
std::string authority(std::string_view host, std::uint16_t port);

}  // namespace kivo::http
