/*
 * Carries bytes between this host's TCP sockets and connections that the emulator knows by a
 * 32-bit id. A client taken from the listener waits in pending_ until the emulator reports it
 * established, while a connection the app asks for is made on a detached thread and waits in
 * outgoing_ until a pass finds it done. Both then live in established_, where passes carry socket
 * data in and data events carry app data out through flush. What the app closes moves to leaving_
 * to be drained. The connecting threads touch their own Attempt and none of these maps.
 */
#include "runtime/compute/machine/network.h"

#include <fcntl.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <vector>

#include "common/error.h"
#include "common/thread.h"

namespace kivo::compute {
namespace {

// Above most_unread (262144 bytes) a socket is simply not read, so TCP holds the client back. App
// data has no such brake, so above most_unsent (268435456 bytes) the connection is dropped.
constexpr size_t most_at_once = 65536, most_unread = 256 << 10, most_attempts = 256, most_unsent = 256 << 20;
constexpr int connect_time_ms = 10'000;
constexpr std::chrono::milliseconds between_probes{250};

void shut(const Fd& socket) { shutdown(socket.get(), SHUT_RDWR); }

void send_at_once(const Fd& socket) {
  const int on = 1;
  setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

// None when nobody answers there in time.
Fd connect_to(const Outbound& way, const host::Address& address) {
  Fd socket = socket_for(way, address);
  if (!socket) return {};
  if (connect(socket.get(), &address.any, address.size()) < 0) {
    // A socket becomes writable when connecting fails as well as when it succeeds, so SO_ERROR has
    // to tell which it was.
    pollfd connected{socket.get(), POLLOUT, 0};
    int failure = 0;
    socklen_t size = sizeof failure;
    if (errno != EINPROGRESS || poll(&connected, 1, connect_time_ms) <= 0 ||
        getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &failure, &size) < 0 || failure)
      return {};
  }
  return socket;
}

}  // namespace

// A name or a machine that doesn't answer would hold up the whole app for minutes.
struct MachineNetwork::Attempt {
  Outbound way;
  std::string name;
  // Set and read outside the connecting thread, so it needs no atomic. It doesn't interrupt the
  // attempt; answer_attempts drops the result later.
  bool given_up = false;  // by the app
  std::atomic<bool> done = false;
  Fd socket;  // to be looked at once it is done

  void run() {
    std::optional<host::Address> address = way.address;
    if (way.name == any_public) address = find_public(name, way.port);
    if (address) socket = connect_to(way, *address);
    // Must stay the last step: whoever sees true here may then use the socket without a lock.
    done = true;
  }
};

MachineNetwork::MachineNetwork(Fd listener, std::vector<Outbound> ways, std::uint16_t port)
    : listener_(std::move(listener)), ways_(std::move(ways)), port_(port) {
  // accept() takes clients until none is left, so a blocking listener would halt the whole pass
  // there.
  const int flags = fcntl(listener_.get(), F_GETFL);
  if (flags < 0 || fcntl(listener_.get(), F_SETFL, flags | O_NONBLOCK) < 0)
    throw Error::system("cannot use the app's listener");
}

// ------------------------------------------------------------------- Each pass

void MachineNetwork::pass(const Emulator& emulator, bool ready) {
  // Attempts come first, so that a connection made just now is already forwarded in this pass.
  answer_attempts(emulator);
  see_off();
  if (ready) accept(emulator);
  for (auto& [id, connection] : established_) forward(emulator, id, connection);
}

// A client that has given up, or a lack of descriptors, isn't the app's fault: it goes on at the next pass.
void MachineNetwork::accept(const Emulator& emulator) {
  while (true) {
    Fd client(accept4(listener_.get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!client && (errno == EINTR || errno == ECONNABORTED)) continue;
    if (!client) return;
    const auto id = std::uint32_t(emulator.integer(Export::tcp_connect, std::uint32_t(port_)));
    // Without an id no later event could refer to this client, so it is hung up on at once.
    if (id == 0) {
      shut(client);
      continue;
    }
    pending_.insert_or_assign(id, std::move(client));
    ++counts_.inbound;
  }
}

void MachineNetwork::forward(const Emulator& emulator, std::uint32_t id, Connection& connection) {
  flush(connection);
  // Only reading has ended. The connection stays in established_, so the app can still send its
  // answer to a client that has finished its request.
  if (connection.host_finished) return;
  if (std::uint32_t(emulator.integer(Export::tcp_buffered, id)) > most_unread) return;
  char buffer[most_at_once];
  const ssize_t size = recv(connection.socket.get(), buffer, sizeof buffer, 0);
  if (size > 0) {
    emulator.with({buffer, size_t(size)}, [&](std::uint32_t address) {
      emulator.call(Export::tcp_send, id, address, std::uint32_t(size));
    });
  } else if (size == 0 || (errno != EAGAIN && errno != EINTR)) {
    // Reached at the client's end of stream and at errors that waiting won't cure; the flag keeps
    // tcp_close from being repeated at each pass.
    connection.host_finished = true;
    emulator.call(Export::tcp_close, id);
  }
}

void MachineNetwork::flush(Connection& connection) {
  while (connection.sent < connection.to_host.size()) {
    const ssize_t size = send(connection.socket.get(), connection.to_host.data() + connection.sent,
                              connection.to_host.size() - connection.sent, MSG_NOSIGNAL);
    if (size < 0 && (errno == EAGAIN || errno == EINTR)) return;
    // If 60 of 100 bytes are taken, sent becomes 60 and the next send begins there. After a
    // lasting error the rest counts as sent, which ends the loop and discards it.
    connection.sent = size < 0 ? connection.to_host.size() : connection.sent + size_t(size);
    connection.last_taken = Clock::now();
  }
  connection.to_host = {};
  connection.sent = 0;
  // The client may see the end of the stream only after the last byte, hence after the loop; the
  // exchange makes it happen once.
  if (connection.app_finished && !std::exchange(connection.write_shut, true))
    shutdown(connection.socket.get(), SHUT_WR);
}

// What the app has sent before it hung up still arrives, if the client takes some of it each second.
void MachineNetwork::see_off() {
  std::erase_if(leaving_, [](Connection& connection) {
    flush(connection);
    // flush renews last_taken whenever the socket takes something, so a slow client stays as long
    // as no gap exceeds a second.
    const bool over =
        connection.to_host.empty() || Clock::now() - connection.last_taken > std::chrono::seconds(1);
    if (over) shut(connection.socket);
    return over;
  });
}

// ------------------------------------------------------------------- What the emulator tells

void MachineNetwork::handle(const Emulator& emulator, Event event, std::uint32_t id, std::string_view data) {
  if (probe_ && id == probe_) return handle_probe(emulator, event);
  if (event == Event::established) {
    const auto found = pending_.find(id);
    if (found == pending_.end()) return;
    send_at_once(found->second);
    established_.insert_or_assign(id, Connection{.socket = std::move(found->second), .to_host = {}});
    pending_.erase(found);
    return;
  }
  if (event == Event::closed) {
    // The entry stays until its thread is done, and still counts towards most_attempts.
    if (const auto found = outgoing_.find(id); found != outgoing_.end()) found->second->given_up = true;
    if (const auto found = pending_.find(id); found != pending_.end()) {
      shut(found->second);
      pending_.erase(found);
    }
  }
  const auto found = established_.find(id);
  if (found == established_.end()) return;
  if (event == Event::closed) {
    // The connection may have been idle for long; with the old time see_off could cut it off
    // before its second has passed.
    found->second.last_taken = Clock::now();
    leaving_.push_back(std::move(found->second));
    established_.erase(found);
    return see_off();
  }
  Connection& connection = found->second;
  if (event == Event::finished) connection.app_finished = true;
  if (event == Event::data) {
    // Of what has been taken nothing is kept, whoever reads slowly.
    connection.to_host.erase(0, std::exchange(connection.sent, 0));
    // Unsent bytes stay in front: of 100 bytes with 60 sent, 40 remain and the new data follows
    // them.
    connection.to_host += data;
  }
  flush(connection);
  if (connection.to_host.size() <= most_unsent) return;
  // This destroys what `connection` refers to, so it must not be used from here on.
  established_.erase(found);  // nobody waits for so much, and this process holds it all
  emulator.call(Export::tcp_close, id);
}

void MachineNetwork::handle_probe(const Emulator& emulator, Event event) {
  if (event == Event::established) {
    app_answers_ = true;
    // probe_ is cleared before the call, so later events of this id no longer count as the
    // probe's.
    emulator.call(Export::tcp_close, std::exchange(probe_, 0));
  } else if (event == Event::closed) {
    probe_ = 0;
    next_probe_ = Clock::now() + between_probes;
  }
}

void MachineNetwork::probe(const Emulator& emulator) {
  // next_probe_ starts at the clock's epoch, so the first probe needn't wait; after a refusal 250
  // ms must pass.
  if (app_answers_ || probe_ || Clock::now() < next_probe_) return;
  probe_ = std::uint32_t(emulator.integer(Export::tcp_connect, std::uint32_t(port_)));
}

// ------------------------------------------------------------------- Out of the machine

void MachineNetwork::connect_out(const Emulator& emulator, std::uint32_t id, const std::string& name,
                                 std::uint16_t port) {
  const Outbound* way = outgoing_.size() < most_attempts ? find_way(ways_, name, port) : nullptr;
  if (way) {
    auto attempt = std::make_shared<Attempt>();
    attempt->way = *way;
    attempt->name = name;
    try {
      // The thread holds its own share of the attempt, which therefore outlives its map entry. It
      // is started before the insertion, so a failed start leaves no entry behind.
      Thread("compute-connect", [attempt] { attempt->run(); }).detach();
      outgoing_.insert_or_assign(id, std::move(attempt));
      return;
    } catch (const Error&) {  // no room for another thread
    }
  }
  ++counts_.refused;
  emulator.call(Export::tcp_refuse, id);
}

void MachineNetwork::give_up_connecting(const Emulator& emulator) {
  // Running threads are not stopped; a socket they still obtain closes with the last share of its
  // attempt.
  for (const auto& [id, attempt] : std::exchange(outgoing_, {})) {
    ++counts_.refused;
    emulator.call(Export::tcp_refuse, id);
  }
}

void MachineNetwork::answer_attempts(const Emulator& emulator) {
  for (auto next = outgoing_.begin(); next != outgoing_.end();) {
    // A copy, not a reference: it keeps the attempt alive after the entry is erased below.
    const auto [id, attempt] = *next;
    if (!attempt->done) {
      ++next;
      continue;
    }
    next = outgoing_.erase(next);
    if (!attempt->socket || attempt->given_up) {
      ++counts_.refused;
      emulator.call(Export::tcp_refuse, id);
      continue;
    }
    emulator.call(Export::tcp_accept, id);
    send_at_once(attempt->socket);
    established_.insert_or_assign(id, Connection{.socket = std::move(attempt->socket), .to_host = {}});
    ++counts_.outbound;
  }
}

}  // namespace kivo::compute
