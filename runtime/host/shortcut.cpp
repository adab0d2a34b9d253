/*
 * Offers and finds local ports through Unix sockets with names derived from the port number. Both
 * sides build the same Name, so they meet without sharing any state. An empty Fd stands for
 * failure of any kind, and leaves the caller free to use the network instead.
 */
#include "runtime/host/shortcut.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstring>

namespace kivo::host {
namespace {

// A name that lies in no folder, and is gone with its socket.
struct Name {
  explicit Name(uint16_t port) {
    const std::string text = "kivo port " + std::to_string(port);
    // Byte 0 stays zero, which on Linux marks an abstract name. The size must end with the text,
    // as trailing zeros would count as part of the name: port 4000 gives 2 + 1 + 14 = 17.
    std::memcpy(address.sun_path + 1, text.data(), text.size());
    size = socklen_t(offsetof(sockaddr_un, sun_path) + 1 + text.size());
  }
  const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address); }

  sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
  socklen_t size;
};

Fd new_socket() { return Fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)); }

}  // namespace

Fd listen_at_shortcut(uint16_t port) {
  const Name name(port);
  Fd listener = new_socket();
  if (!listener || bind(listener.get(), name.get(), name.size) || listen(listener.get(), SOMAXCONN))
    return {};
  return listener;
}

Fd connect_by_shortcut(const Address& address) {
  if (!address.is_v4() || address.v4.sin_addr.s_addr != htonl(INADDR_LOOPBACK)) return {};
  const Name name(address.port());
  Fd socket = new_socket();
  if (!socket || connect(socket.get(), name.get(), name.size)) return {};
  if (!is_other_end_ours(socket.get())) return {};  // any user could take the name
  return socket;
}

bool is_other_end_ours(int socket) {
  ucred owner = {};
  socklen_t size = sizeof owner;
  return getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &owner, &size) == 0 && owner.uid == geteuid();
}

}  // namespace kivo::host
