#include "common/http/address.h"

namespace kivo::http {

std::string Address::text() const {
  bool v6 = host.find(':') != host.npos;
  return (v6 ? "[" + host + "]" : host) + ":" + std::to_string(port);
}

bool Address::is_loopback() const {
  return host == "::1" || host.starts_with("127.") || host.starts_with("::ffff:127.");
}

std::string authority(std::string_view host, std::uint16_t port) {
  return std::string(host) + (port == 80 ? "" : ":" + std::to_string(port));
}

}  // namespace kivo::http
