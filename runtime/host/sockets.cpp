/*
 * Carries out the socket calls of guests on nonblocking sockets of the host, and waits on the
 * guest's behalf where its socket blocks. A guest can't bind a port number of its choice: bind()
 * exchanges its socket for one that holds a prepared port, fed either by a listener of the host or
 * by an AcceptQueue. Accepted sockets inherit the port number to show, and connect() leads
 * prepared ports to their targets. A socket's lock guards its state, and is released before
 * accept() waits. Failures leave as a thrown Errno.
 */
#include "runtime/host/sockets.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>

#include "common/http/owner.h"
#include "runtime/host/guest_address.h"
#include "runtime/host/imports.h"
#include "runtime/host/shortcut.h"

namespace kivo::host {
namespace {

// As a guest numbers them.
constexpr int32_t ipv4_domain = 1, ipv6_domain = 2;

bool is_loopback(const Address& address) {
  if (address.is_v4()) return ntohl(address.v4.sin_addr.s_addr) >> 24 == 127;
  return IN6_IS_ADDR_LOOPBACK(&address.v6.sin6_addr);
}

// Of several with this number the first that is free.
PreparedPort* find_port(Guest& guest, uint16_t number) {
  // Moves on while the one found is claimed. If all with the number are claimed it returns the
  // last, and claim() then reports addrinuse; null means that the number isn't prepared at all.
  PreparedPort* found = nullptr;
  for (PreparedPort& port : guest.ports)
    if (port.port == number && (!found || *found->claimed)) found = &port;
  return found;
}

uint32_t socket(Call& call, int32_t domain, uint32_t type, int32_t protocol) {
  constexpr uint32_t datagram = 5, stream = 6, nonblocking = 0x4000, ignored = 0x2000;
  constexpr int udp = 17, tcp = 6;
  if (domain != ipv4_domain && domain != ipv6_domain) throw Errno::afnosupport;
  uint32_t plain = type & ~(nonblocking | ignored);
  bool known = (plain == datagram && (!protocol || protocol == udp)) ||
               (plain == stream && (!protocol || protocol == tcp));
  if (!known) throw Errno::protonosupport;

  int kind = plain == datagram ? SOCK_DGRAM : SOCK_STREAM;
  // The host's socket never blocks, whatever the guest asked for. The guest's wish lives in the
  // mode, so that its waits go through wait_ready and can end with the guest.
  Fd host(::socket(domain == ipv4_domain ? AF_INET : AF_INET6, kind | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (!host) throw from_errno(errno);
  auto mode = type & nonblocking ? Channel::Mode::nonblocking : Channel::Mode::blocking;
  return call.guest.descriptors.insert(std::make_shared<GuestSocket>(std::move(host), mode));
}

// A socket that holds the prepared port in the place of `old`.
std::shared_ptr<Socket> claim(PreparedPort& port, Socket& old, const std::vector<Socket::Option>& options) {
  const Fd* listener = std::get_if<Fd>(&port.target);
  // A port that leads to an address, or nowhere, can be connected to at most, not served.
  if (!listener && !port.queue) throw Errno::acces;
  // A queue lends its wake channel as the descriptor to wait on. Numbers start at 3 to keep clear
  // of the standard streams.
  Fd host(fcntl(listener ? listener->get() : port.queue->wake_channel(), F_DUPFD_CLOEXEC, 3));
  if (!host) throw from_errno(errno);
  // The exchange lets one of several threads win. It follows the duplication, so a failure there
  // leaves the port free.
  if (port.claimed->exchange(true)) throw Errno::addrinuse;

  if (listener)
    for (const auto& [level, name, value] : options)
      setsockopt(host.get(), level, name, value.data(), socklen_t(value.size()));
  Socket::State state;
  // A pointer used only for its deleter, which frees the port when the socket goes. The deleter
  // holds the flag itself, so it stays valid without the PreparedPort.
  state.claim = {port.claimed.get(), [claimed = port.claimed](void*) { *claimed = false; }};
  if (!listener) state.queue = port.queue;
  state.virtual_port = port.port;
  state.bound = true;
  state.is_private = port.is_private;
  auto mode = old.blocks() ? Channel::Mode::blocking : Channel::Mode::nonblocking;
  return std::make_shared<GuestSocket>(std::move(host), mode, std::move(state));
}

void bind(Call& call, uint32_t fd, uint32_t place, uint32_t size) {
  auto socket = find_socket(call, fd);
  Address address = read_address(call.memory, place, size);
  Lock lock(socket->lock);
  Socket::State& state = socket->state;
  if (state.bound) throw Errno::inval;
  // Port 0 lets the host choose, on any address; listen() is where addresses beyond loopback are
  // refused.
  if (!address.port()) {
    if (::bind(socket->socket(), &address.any, address.size())) throw from_errno(errno);
    state.bound = true;
    return;
  }

  if (is_datagram(socket->socket())) throw Errno::acces;
  Address local = local_address(socket->socket());
  if (!local.is_v4() && !local.is_v6()) throw Errno::afnosupport;
  // Excludes listeners given at the start, and sockets that already got a port without bind(), as
  // by connecting.
  if (!dynamic_cast<GuestSocket*>(socket.get()) || local.port()) throw Errno::inval;
  PreparedPort* port = find_port(call.guest, address.port());
  if (!port) throw Errno::acces;
  if (port->ipv4 != address.is_v4()) throw Errno::afnosupport;
  // The lock is still held, which is why claim() is handed the options and doesn't lock the old
  // socket itself.
  call.guest.descriptors.replace(fd, socket, claim(*port, *socket, state.options));
  // Marks the old socket, for a thread that found it before the exchange and now waits for the
  // lock.
  state.bound = true;
}

void listen(Call& call, uint32_t fd, int32_t backlog) {
  auto socket = find_socket(call, fd);
  {
    Lock lock(socket->lock);
    if (socket->state.claim) return;  // the host listens already
  }
  Address local = local_address(socket->socket());
  if (!local.is_v4() && !local.is_v6()) throw Errno::afnosupport;
  if (!is_loopback(local)) throw Errno::acces;
  if (::listen(socket->socket(), backlog)) throw from_errno(errno);
}

QueuedConnection take_queued(Guest& guest, Socket& listener, AcceptQueue& queue) {
  for (;;) {
    // Asked again after each wait, as another thread may have taken the connection that ended it.
    if (auto connection = queue.pop()) return std::move(*connection);
    if (!listener.blocks()) throw Errno::again;
    wait_ready(guest, listener.socket(), POLLIN);
  }
}

uint32_t accept(Call& call, uint32_t fd, uint32_t address, uint32_t length) {
  auto listener = find_socket(call, fd);
  AddressPlace place{address, length};
  // Checked before anything is accepted, so a bad place doesn't lose a connection.
  place.check(call.memory);
  std::shared_ptr<AcceptQueue> queue;
  Socket::State state;
  {
    Lock lock(listener->lock);
    // Copied, so that the queue outlives a listener closed during the wait and the lock isn't held
    // meanwhile.
    queue = listener->state.queue;
    state.virtual_port = listener->state.virtual_port;
  }
  Fd host;
  Address peer;
  if (queue) {
    auto connection = take_queued(call.guest, *listener, *queue);
    host = std::move(connection.socket);
    peer = connection.address;
    // A peer in the state makes later calls answer for the network that this connection lacks.
    if (connection.virtual_peer) state.peer = peer;
  } else {
    host = accept_connection(call.guest, *listener, peer);
    // It came by a Unix socket, which has no network behind it.
    if (!peer.is_v4() && !peer.is_v6()) state.peer = peer = Address::loopback(0);
  }

  // Written first: nobody else can then have seen the new number when this fails.
  place.write(call.memory, peer);
  // Blocking even if the listener isn't; the guest can change that afterwards.
  auto accepted = std::make_shared<GuestSocket>(std::move(host), Channel::Mode::blocking, std::move(state));
  return call.guest.descriptors.insert(std::move(accepted));
}

// Where a connection to 127.0.0.1 leads: a prepared port stands for its target.
Address redirect(Guest& guest, const Address& address) {
  if (!address.is_v4() || ntohl(address.v4.sin_addr.s_addr) != INADDR_LOOPBACK) return address;
  auto port = std::find_if(guest.ports.begin(), guest.ports.end(),
                           [&](const PreparedPort& one) { return one.ipv4 && one.port == address.port(); });
  if (port == guest.ports.end()) return address;
  if (auto* target = std::get_if<Address>(&port->target)) return *target;
  auto* listener = std::get_if<Fd>(&port->target);
  // Without an address or a listener there is nothing to connect to, even if a queue feeds the
  // port.
  if (!listener) throw Errno::connrefused;
  try {
    return local_address(listener->get());
  } catch (Errno) {
    return address;
  }
}

void connect(Call& call, uint32_t fd, uint32_t place, uint32_t size) {
  auto socket = find_socket(call, fd);
  Address address = read_address(call.memory, place, size);
  if (!is_datagram(socket->socket())) address = redirect(call.guest, address);
  if (!::connect(socket->socket(), &address.any, address.size())) return;
  // A nonblocking guest gets EINPROGRESS as its answer; a blocking one waits below.
  if (errno != EINPROGRESS || !socket->blocks()) throw from_errno(errno);

  wait_ready(call.guest, socket->socket(), POLLOUT);
  // Being writable only says that the attempt is over. SO_ERROR tells how it ended.
  int failure = 0;
  socklen_t length = sizeof failure;
  if (getsockopt(socket->socket(), SOL_SOCKET, SO_ERROR, &failure, &length)) throw from_errno(errno);
  if (failure) throw from_errno(failure);
}

// Whether a connection on this machine comes from this user, as far as the system tells.
bool is_ours(const Address& peer, int socket) {
  const auto convert = [](const Address& address) {
    const std::string text = address.text();
    // Cuts at the last colon, since IPv6 addresses contain others.
    return http::Address{text.substr(0, text.rfind(':')), address.port()};
  };
  const auto user = http::owner(convert(peer), convert(local_address(socket)));
  // An owner that can't be found counts as ours; only a known other user is turned away.
  return !user || *user == geteuid();
}

constexpr Import functions[] = {
    {"vidizud_os", "socket", values<socket>},   {"vidizud_os", "bind", values<bind>},
    {"vidizud_os", "listen", values<listen>},   {"vidizud_os", "accept", values<accept>},
    {"vidizud_os", "connect", values<connect>},
};

}  // namespace

const Imports socket_functions = functions;

bool is_datagram(int host_socket) {
  int type = 0;
  socklen_t length = sizeof type;
  return !getsockopt(host_socket, SOL_SOCKET, SO_TYPE, &type, &length) && type == SOCK_DGRAM;
}

std::shared_ptr<Descriptor> listener(Fd socket) { return std::make_shared<Listener>(std::move(socket)); }

std::shared_ptr<Socket> find_socket(Call& call, uint32_t fd) {
  auto socket = std::dynamic_pointer_cast<Socket>(call.guest.descriptors.get(fd));
  if (!socket) throw Errno::notsock;
  return socket;
}

Fd accept_connection(Guest& guest, Socket& listener, Address& peer) {
  bool is_private;
  {
    Lock lock(listener.lock);
    is_private = listener.state.is_private;
  }
  return Fd(int(when_ready(guest, listener.socket(), POLLIN, listener.blocks(), [&] {
    while (true) {
      // Set anew each time, because accept4 overwrites it with the size of the last address.
      socklen_t length = sizeof peer.v6;
      const int socket = accept4(listener.socket(), &peer.any, &length, SOCK_CLOEXEC | SOCK_NONBLOCK);
      const bool is_unix = peer.any.sa_family == AF_UNIX;
      // Unix connections are always checked, those of the network only on private ports. A
      // stranger's connection is closed and the next one tried, so the guest never learns of it; a
      // failure goes to when_ready.
      if (socket < 0 || (is_unix ? is_other_end_ours(socket) : !is_private || is_ours(peer, socket)))
        return socket;
      close(socket);
    }
  })));
}

}  // namespace kivo::host
