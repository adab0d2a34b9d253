// Connects that guests start, to addresses and to names.
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <chrono>

#include "common/numbers.h"
#include "runtime/host/background.h"
#include "runtime/host/imports.h"
#include "runtime/host/lookup.h"
#include "runtime/host/shortcut.h"
#include "runtime/host/sockets.h"

namespace kivo::host {
namespace {

// How a connect ended. Written once, before `pending` becomes false.
struct Connection {
  // Guards the two fields below: the thread fills them while this is true, and the guest's side
  // reads them once it is false.
  std::atomic<bool> pending = true;
  Fd socket;           // when it succeeded
  uint32_t value = 0;  // the milliseconds it took, or the error number
};

// A descriptor that changes what it stands for. Until the connect ends, polling watches the
// guest's end of the pair; after a success, host() gives the TCP socket, so the inherited read and
// write go there.
class ConnectingSocket final : public Channel {
 public:
  ConnectingSocket(Fd notification, std::shared_ptr<Connection> connection)
      : Channel(std::move(notification), true, true, Mode::always_nonblocking),
        connection_(std::move(connection)) {}

  int host() override {
    // Because of this, nothing the guest writes gets into the pair while the connect runs. The
    // thread can therefore take any event on its end to mean that the guest's end is closed.
    if (connection_->pending) throw Errno::again;
    if (!connection_->socket) throw Errno(connection_->value);
    return connection_->socket.get();
  }
  Wait wait() override { return connected() ? Wait{connection_->socket.get()} : Wait{Channel::host(), true}; }
  uint64_t available() override { return connected() ? readable_bytes(connection_->socket.get()) : 1; }

  const Connection& connection() const { return *connection_; }

 private:
  // The order matters: `socket` may be looked at only after `pending` is seen to be false.
  bool connected() const { return !connection_->pending && connection_->socket; }

  // The one lasting owner. The thread has a weak pointer, so a result that comes after the guest's
  // socket is gone finds nowhere to go.
  const std::shared_ptr<Connection> connection_;
};

struct ConnectRequest {
  std::vector<Address> addresses;  // or, when there are none:
  std::string name;
  uint16_t port = 0;

  std::chrono::milliseconds limit{0};  // for each address; 0 is none
  uint32_t unresolved;                 // the error number for a name without addresses
};

// A number and address, or a name: "db:5432".
ConnectRequest parse_target(const std::string& text) {
  // Numeric addresses need no lookup. What fails to parse as one goes on as a name.
  if (auto address = Address::parse(text)) return {.addresses = {*address}, .name = {}, .unresolved = 0};
  size_t colon = text.rfind(':');
  if (colon == text.npos) throw Errno::inval;
  ConnectRequest request{.addresses = {}, .name = text.substr(0, colon), .unresolved = 0};
  using namespace std::string_view_literals;
  // "::1:80" gives the name "::1" and is refused for its colons, and so is an IPv6 address whose
  // brackets or scope are malformed. The literal has a length of its own, so its NUL counts as one
  // of the characters.
  if (request.name.empty() || request.name.find_first_of(":[]\0"sv) != text.npos) throw Errno::inval;
  const auto port = read_signed_number<std::uint16_t>(text.substr(colon + 1));
  if (!port) throw Errno::inval;
  request.port = *port;
  return request;
}

using Clock = std::chrono::steady_clock;

// The connected socket, or none when the guest has closed its end of `notification`.
// Throws an Errno when it fails.
Fd connect_to(const Address& address, std::chrono::milliseconds limit, int notification) {
  if (Fd near = connect_by_shortcut(address)) return near;
  // Means nothing when the limit is 0; the tests of limit.count() below keep it from being used.
  const Clock::time_point deadline = Clock::now() + limit;
  Fd socket(::socket(address.any.sa_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (!socket) throw from_errno(errno);
  bool waits = ::connect(socket.get(), &address.any, address.size());
  if (waits && errno != EINPROGRESS) throw from_errno(errno);
  while (waits) {
    // Rounded up: with 0.4 ms left, rounding down would give 0 and report a timeout too early.
    auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
    if (limit.count() && left.count() <= 0) throw Errno::timedout;
    pollfd entries[] = {{socket.get(), POLLOUT, 0}, {notification, POLLIN, 0}};
    // After an interrupted poll both entries still hold 0, so the loop goes round again with the
    // time that is left.
    if (poll(entries, 2, limit.count() ? int(left.count()) : -1) < 0 && errno != EINTR)
      throw from_errno(errno);
    if (entries[1].revents) return {};
    waits = !entries[0].revents;
  }
  // Being writable means that the connect has ended, not that it succeeded. SO_ERROR tells which.
  int failure = 0, on = 1;
  socklen_t length = sizeof failure;
  if (getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &failure, &length)) throw from_errno(errno);
  if (failure) throw from_errno(failure);
  if (setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on)) throw from_errno(errno);
  return socket;
}

// Hands the result over in a fixed order: the fields, then `pending`, then the byte that wakes the
// guest. Were the byte sent earlier, a guest could wake up and still be told that the connect is
// pending.
void finish(const std::weak_ptr<Connection>& wanted, int notification, Fd socket, uint32_t value) {
  auto connection = wanted.lock();
  if (!connection) return;
  connection->socket = std::move(socket);
  connection->value = value;
  connection->pending = false;
  send_all(notification, "\1");
}

// Tries the addresses one after the other until one connects. The limit applies to each, so three
// addresses with a limit of 500 ms can take 1.5 seconds. If none connects, the guest gets the
// error of the last one tried.
void run_connect(ConnectRequest& request, int notification, const std::weak_ptr<Connection>& wanted) {
  if (request.addresses.empty())
    for (const Address& address : look_up(request.name, AF_UNSPEC).addresses)
      request.addresses.push_back(address.with_port(request.port));

  // Remains the answer when the loop below has no address to try.
  uint32_t failure = request.unresolved;
  for (const Address& address : request.addresses) {
    // A look without waiting, before each address and after a lookup that may have taken long:
    // once the guest has closed its end, further attempts are pointless.
    pollfd closed = {notification, POLLIN, 0};
    if (poll(&closed, 1, 0) > 0) return;
    const Clock::time_point start = Clock::now();
    try {
      Fd socket = connect_to(address, request.limit, notification);
      if (!socket) return;
      auto took = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
      // Capped, since the guest gets the time in 32 bits.
      return finish(wanted, notification, std::move(socket), uint32_t(std::min<int64_t>(took, UINT32_MAX)));
    } catch (Errno error) {
      failure = uint32_t(error);
    }
  }
  finish(wanted, notification, {}, failure);
}

// Returns to the guest before the outcome is known. What can fail at once, such as a malformed
// target or the lack of a thread, throws before a descriptor is inserted, so the guest has nothing
// to close then.
void start_connect(Call& call, uint32_t text, uint32_t size, int32_t limit, uint32_t unresolved,
                   uint32_t out) {
  ConnectRequest request = parse_target(read_text(call.memory, text, size, out));
  // A negative limit counts as 0, so it means no limit.
  request.limit = std::chrono::milliseconds(std::max(limit, 0));
  request.unresolved = unresolved;

  Pair pair;
  auto connection = std::make_shared<Connection>();
  auto socket = std::make_shared<ConnectingSocket>(std::move(pair.guest), connection);
  // std::function demands a callable that can be copied, so the thread's end is shared and not
  // moved into the lambda. It closes with the last copy.
  auto end = std::make_shared<Fd>(std::move(pair.host));
  start_background("kivo-connect", [request, end, wanted = std::weak_ptr(connection)]() mutable {
    run_connect(request, end->get(), wanted);
  });
  call.memory.write(out, call.guest.descriptors.insert(std::move(socket)));
}

void tcp_connect(Call& call, uint32_t text, uint32_t size, int32_t limit, uint32_t out) {
  start_connect(call, text, size, limit, uint32_t(Errno::hostunreach), out);
}

// Takes no limit from the guest, so an attempt lasts until the machine itself gives up.
void revid_tcp_connect(Call& call, uint32_t text, uint32_t size, uint32_t out) {
  constexpr uint32_t no_such_host = 2000;
  start_connect(call, text, size, 0, no_such_host, out);
}

std::shared_ptr<ConnectingSocket> find_connecting(Call& call, uint32_t fd) {
  auto socket = std::dynamic_pointer_cast<ConnectingSocket>(call.guest.descriptors.get(fd));
  if (!socket) throw Errno::notsock;
  return socket;
}

// Three outcomes: while pending, the error is inprogress; after a failure, it is that error's
// number; after a success, it is 0 and the milliseconds are written too. In the first two cases
// `time_out` is left as it was, though it must be a valid place in any case.
void sock_error(Call& call, uint32_t fd, uint32_t error_out, uint32_t time_out) {
  call.memory.check(error_out, sizeof(uint32_t), alignof(uint32_t));
  call.memory.check(time_out, sizeof(uint32_t), alignof(uint32_t));
  auto socket = find_connecting(call, fd);
  const Connection& connection = socket->connection();
  if (connection.pending) return call.memory.write(error_out, uint32_t(Errno::inprogress));
  call.memory.write(error_out, connection.socket ? 0 : connection.value);
  if (connection.socket) call.memory.write(time_out, connection.value);
}

void revid_sock_error(Call& call, uint32_t fd, uint32_t error_out) {
  call.memory.check(error_out, sizeof(uint32_t), alignof(uint32_t));
  auto socket = find_connecting(call, fd);
  const Connection& connection = socket->connection();
  // Here a pending connect is the result of the call itself, and nothing is written, unlike in
  // sock_error.
  if (connection.pending) throw Errno::inprogress;
  call.memory.write(error_out, connection.socket ? 0 : connection.value);
}

// Needs no thread: connecting a datagram socket sends nothing and just fixes the peer. Names are
// refused, as a lookup could take long.
void udp_connect(Call& call, uint32_t text, uint32_t size, uint32_t out) {
  auto address = Address::parse(read_text(call.memory, text, size, out));
  if (!address) throw Errno::inval;
  Fd socket(::socket(address->any.sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!socket) throw from_errno(errno);
  Address any_port;
  // Must be set before size() is called, which depends on it. The rest stays zero, which lets the
  // kernel choose the local address and port.
  any_port.any.sa_family = address->any.sa_family;
  if (bind(socket.get(), &any_port.any, any_port.size()) ||
      connect(socket.get(), &address->any, address->size()))
    throw from_errno(errno);
  call.memory.write(out, call.guest.descriptors.insert(std::make_shared<DatagramSocket>(std::move(socket))));
}

// Both modules have tcp_connect and sock_error, but with different parameters, so each name leads
// to a function of its own.
constexpr Import functions[] = {
    {"kivo_net", "tcp_connect", answers<tcp_connect>},
    {"kivo_net", "sock_error", answers<sock_error>},
    {"kivo_net", "udp_connect", answers<udp_connect>},
    {"revid_net", "tcp_connect", answers<revid_tcp_connect>},
    {"revid_net", "sock_error", answers<revid_sock_error>},
};

}  // namespace

const Imports connect_functions = functions;

}  // namespace kivo::host
