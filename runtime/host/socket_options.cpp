// What guests ask and tell their sockets: options and addresses.
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>

#include "runtime/host/guest_address.h"
#include "runtime/host/imports.h"
#include "runtime/host/sockets.h"

namespace kivo::host {
namespace {

// Levels as guests number them; the table below pairs them with the host's.
constexpr uint32_t ip = 0, tcp = 6, ipv6 = 41, general = 0x7fffffff;
// Bounds the value in both directions, whatever length the guest names.
constexpr uint32_t most_bytes = 16;

struct Option {
  uint32_t level, name;  // the guest's
  int host_level, host_name;
};

constexpr Option options[] = {
    {ip, 1, IPPROTO_IP, IP_TOS},
    {ip, 2, IPPROTO_IP, IP_TTL},
    {tcp, 1, IPPROTO_TCP, TCP_NODELAY},
    {ipv6, 26, IPPROTO_IPV6, IPV6_V6ONLY},
    {general, 2, SOL_SOCKET, SO_REUSEADDR},
    {general, 3, SOL_SOCKET, SO_TYPE},
    {general, 4, SOL_SOCKET, SO_ERROR},
    {general, 5, SOL_SOCKET, SO_DONTROUTE},
    {general, 6, SOL_SOCKET, SO_BROADCAST},
    {general, 7, SOL_SOCKET, SO_SNDBUF},
    {general, 8, SOL_SOCKET, SO_RCVBUF},
    {general, 9, SOL_SOCKET, SO_KEEPALIVE},
    {general, 10, SOL_SOCKET, SO_OOBINLINE},
    {general, 13, SOL_SOCKET, SO_LINGER},
    {general, 15, SOL_SOCKET, SO_REUSEPORT},
    {general, 18, SOL_SOCKET, SO_RCVLOWAT},
    {general, 19, SOL_SOCKET, SO_SNDLOWAT},
    {general, 30, SOL_SOCKET, SO_ACCEPTCONN},
};

// Null for a pair that the table lacks. Callers don't treat that as an error: reading gives zeros,
// and setting does nothing.
const Option* find_option(uint32_t level, uint32_t name) {
  auto found = std::find_if(std::begin(options), std::end(options),
                            [&](const Option& one) { return one.level == level && one.name == name; });
  return found == std::end(options) ? nullptr : found;
}

// Whether the host's socket can't stand for the guest's, as it has no network behind it.
bool is_virtual(const Socket::State& state, const Option& option) {
  // With a queue no option reaches the host. With a peer the general ones do, except keepalive, so
  // a guest can still ask such a connection for its type but its TCP options are left alone. Reads
  // the state, so callers hold the socket's lock.
  return state.queue || (state.peer && (option.level != general || option.host_name == SO_KEEPALIVE));
}

// The host's values, as the guest numbers them.
int to_guest(int host_name, int value) {
  // The guest's numbers are the ones that socket() accepts: 5 for datagrams, 6 for streams.
  if (host_name == SO_TYPE) return value == SOCK_DGRAM ? 5 : value == SOCK_STREAM ? 6 : value;
  if (host_name == SO_ERROR) return int(from_errno(value));
  return value;
}

void getsockopt(Call& call, uint32_t fd, uint32_t level, uint32_t name, uint32_t place, uint32_t length) {
  auto socket = find_socket(call, fd);
  socklen_t size = std::min(call.memory.read<uint32_t>(length), most_bytes);
  // Checked before the host is asked, since reading SO_ERROR also clears it: a bad place must not
  // cost the guest its error.
  call.memory.check(place, size);

  char value[most_bytes] = {};
  // Unknown and virtual options succeed with zeros in the size asked for. A guest with room for 40
  // bytes gets 16 zeros and the length 16.
  const Option* option = find_option(level, name);
  Lock lock(socket->lock);
  if (option && !is_virtual(socket->state, *option)) {
    if (::getsockopt(socket->socket(), option->host_level, option->host_name, value, &size))
      throw from_errno(errno);
    int number;
    // Only a whole int can be translated. Of a longer value, such as SO_LINGER's, this touches the
    // first int alone, and to_guest returns that as it was.
    if (level == general && size >= sizeof number) {
      std::memcpy(&number, value, sizeof number);
      number = to_guest(option->host_name, number);
      std::memcpy(value, &number, sizeof number);
    }
  }
  call.memory.write_bytes(place, {value, size});
  call.memory.write(length, uint32_t(size));
}

void setsockopt(Call& call, uint32_t fd, uint32_t level, uint32_t name, uint32_t place, uint32_t size) {
  auto socket = find_socket(call, fd);
  const Option* option = find_option(level, name);
  // Comes before the value is read, so even a bad place goes unnoticed for an unknown option.
  if (!option) return;
  std::string value = call.memory.read_bytes(place, std::min(size, most_bytes));
  Lock lock(socket->lock);
  Socket::State& state = socket->state;
  if (is_virtual(state, *option)) return;

  const int host_level = option->host_level, host_name = option->host_name;
  if (host_level == SOL_SOCKET && host_name == SO_SNDLOWAT)
    return;  // this system knows no other than its own
  if (::setsockopt(socket->socket(), host_level, host_name, value.data(), socklen_t(value.size())))
    throw from_errno(errno);
  // Until it is bound the socket may yet be exchanged for a prepared one. bind() then hands these
  // options to claim(), which repeats them there; later ones reach the final socket directly.
  if (state.bound) return;
  // Keeps one entry for each option, with the value set last.
  std::erase_if(state.options,
                [&](const auto& old) { return old.level == host_level && old.name == host_name; });
  state.options.push_back({host_level, host_name, std::move(value)});
}

Address own_address(Socket& socket) {
  Lock lock(socket.lock);
  const uint16_t port = socket.state.virtual_port;
  // The host's end of such a socket has no internet address to show, so the guest sees loopback
  // with the prepared port.
  if (socket.state.peer || socket.state.queue) return Address::loopback(port);
  Address address = local_address(socket.socket());
  // A prepared listener may sit on another port of the host. If 8080 leads to port 40000 there,
  // the guest still reads 8080; zero means that there is nothing to hide.
  return port ? address.with_port(port) : address;
}

Address other_address(Socket& socket) {
  Lock lock(socket.lock);
  if (socket.state.peer) return *socket.state.peer;
  // Only a listener has a queue, and a listener has no peer.
  if (socket.state.queue) throw Errno::notconn;
  return peer_address(socket.socket());
}

template <Address (*ask)(Socket&)>
void tell_address(Call& call, uint32_t fd, uint32_t address, uint32_t length) {
  auto socket = find_socket(call, fd);
  AddressPlace place{address, length};
  // Before asking, so a bad place is reported ahead of a missing peer.
  place.check(call.memory);
  Address told = ask(*socket);
  if (!told.is_v4() && !told.is_v6()) throw Errno::afnosupport;
  place.write(call.memory, told);
}

constexpr Import functions[] = {
    {"vidizud_os", "getsockopt", values<getsockopt>},
    {"vidizud_os", "setsockopt", values<setsockopt>},
    {"vidizud_os", "getsockname", values<tell_address<own_address>>},
    {"vidizud_os", "getpeername", values<tell_address<other_address>>},
};

}  // namespace

const Imports socket_option_functions = functions;

}  // namespace kivo::host
