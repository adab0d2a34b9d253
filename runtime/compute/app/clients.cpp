/*
 * Takes the addresses of both ends of a socket and compares the owner found for that connection
 * with a user.
 */
#include "runtime/compute/app/clients.h"

#include <arpa/inet.h>
#include <sys/socket.h>

#include "common/http/owner.h"

namespace kivo::compute {
namespace {

http::Address address_of(int socket, int (*ask)(int, sockaddr*, socklen_t*)) {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  char host[INET_ADDRSTRLEN] = "";
  // If the call fails or the socket isn't IPv4, the host stays empty.
  if (ask(socket, reinterpret_cast<sockaddr*>(&address), &size) == 0 && address.sin_family == AF_INET)
    inet_ntop(AF_INET, &address.sin_addr, host, sizeof host);
  return {host, ntohs(address.sin_port)};
}

}  // namespace

bool is_client_of(uid_t user, int socket) {
  return http::owner(address_of(socket, getpeername), address_of(socket, getsockname)) == user;
}

}  // namespace kivo::compute
