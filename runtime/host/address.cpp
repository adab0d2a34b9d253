/*
 * Turns addresses into text and back, and asks the kernel for either end of a socket. Parsing
 * works from the right: the port, the brackets, the scope, then the bare host, and one part that
 * fails refuses the whole text. Addresses are built on zeroed storage, because equality compares
 * their raw bytes.
 */
#include "runtime/host/address.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "common/numbers.h"
#include "runtime/host/errors.h"

namespace kivo::host {
namespace {

// Cuts "%3" off an address and returns the 3, which is 0 when there is none.
std::optional<uint32_t> take_scope(std::string_view& address) {
  size_t mark = address.find('%');
  // 0 and no value differ: "fe80::1" gives 0, while "fe80::1%x" gives nothing, and parse then
  // refuses the text.
  if (mark == address.npos) return 0;
  std::string_view digits = address.substr(mark + 1);
  address = address.substr(0, mark);
  return read_number<uint32_t>(digits);
}

Address address_of(int socket, int (*ask)(int, sockaddr*, socklen_t*)) {
  union {
    Address address = {};
    sockaddr_un near;
  };
  socklen_t size = sizeof near;
  if (ask(socket, &address.any, &size)) throw from_errno(errno);
  if (address.any.sa_family != AF_UNIX) return address;
  const std::string_view path(near.sun_path, strnlen(near.sun_path, sizeof near.sun_path));
  const auto port =
      path.starts_with('/') ? read_number<uint16_t>(path.substr(path.rfind('/') + 1)) : std::nullopt;
  return port ? Address::loopback(*port) : address;
}

}  // namespace

Address Address::loopback(uint16_t port) {
  Address made;
  made.v4 = {
      .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
  return made;
}

Address Address::with_port(uint16_t port) const {
  Address changed = *this;
  (is_v4() ? changed.v4.sin_port : changed.v6.sin6_port) = htons(port);
  return changed;
}

std::string Address::text() const {
  char host[INET6_ADDRSTRLEN] = "";
  if (is_v4())
    inet_ntop(AF_INET, &v4.sin_addr, host, sizeof host);
  else
    inet_ntop(AF_INET6, &v6.sin6_addr, host, sizeof host);
  return (is_v4() ? std::string(host) : "[" + std::string(host) + "]") + ":" + std::to_string(port());
}

std::optional<Address> Address::parse_host(std::string_view text) {
  std::string host(text);
  // inet_pton stops at a NUL, so bytes behind one would go unnoticed.
  if (host.size() != std::strlen(host.c_str())) return {};
  Address found;
  if (inet_pton(AF_INET, host.c_str(), &found.v4.sin_addr) == 1) {
    found.any.sa_family = AF_INET;
    return found;
  }
  found = {};
  if (inet_pton(AF_INET6, host.c_str(), &found.v6.sin6_addr) == 1) {
    found.any.sa_family = AF_INET6;
    return found;
  }
  return {};
}

std::optional<Address> Address::parse(std::string_view text) {
  size_t colon = text.rfind(':');
  if (colon == text.npos) return {};
  auto port = read_number<uint16_t>(text.substr(colon + 1));
  std::string_view host = text.substr(0, colon);
  bool bracketed = host.size() > 2 && host.front() == '[' && host.back() == ']';
  if (bracketed) host = host.substr(1, host.size() - 2);
  auto scope = bracketed ? take_scope(host) : 0;
  auto address = parse_host(host);
  // "::1:80" splits into the host "::1" and port 80 and fails here: IPv6 needs the brackets, and
  // IPv4 may not have them.
  if (!port || !scope || !address || address->is_v6() != bracketed) return {};
  if (bracketed) address->v6.sin6_scope_id = *scope;
  return address->with_port(*port);
}

// The families are compared first, as size() follows this one's. Port and scope count as well.
bool Address::operator==(const Address& other) const {
  return any.sa_family == other.any.sa_family && !std::memcmp(&any, &other.any, size());
}

Address local_address(int socket) { return address_of(socket, getsockname); }
Address peer_address(int socket) { return address_of(socket, getpeername); }

}  // namespace kivo::host
