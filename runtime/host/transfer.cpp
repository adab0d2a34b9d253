// How guests accept connections and move bytes over sockets.
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>

#include "runtime/host/guest_address.h"
#include "runtime/host/imports.h"
#include "runtime/host/sockets.h"

namespace kivo::host {
namespace {

// The bits as guests pass them. They need not match the host's, hence to_host().
enum MessageFlag : uint32_t {
  peek = 0x1,
  wait_for_all = 0x2,
  no_route = 0x4,
  no_wait = 0x40,
  out_of_band = 0x10000
};

// wait_for_all is left out on purpose: receive() does that by repeating, so that the wait between
// two parts goes through when_ready() and not through one long call of the host.
int to_host(uint32_t flags) {
  return (flags & peek ? MSG_PEEK : 0) | (flags & no_route ? MSG_DONTROUTE : 0) |
         (flags & no_wait ? MSG_DONTWAIT : 0) | (flags & out_of_band ? MSG_OOB : 0);
}

// One call of a guest: the host's socket, whether the guest waits for it, the host's flags.
struct Transfer {
  Guest& guest;
  int host;
  bool blocks;
  int flags;

  // What the host told beside the bytes.
  Address address = {};
  bool truncated = false;

  // A datagram socket gets one attempt whatever `all` says, because a second one would take the
  // next message and join it to the first.
  size_t receive(std::span<const iovec> places, bool all) {
    return repeat(places, all && !is_datagram(host), POLLIN,
                  [&](msghdr& message) { return receive_once(message); });
  }
  ssize_t receive_once(std::span<const iovec> places) {  // -1 with errno
    msghdr message = {};
    message.msg_iov = const_cast<iovec*>(places.data());
    message.msg_iovlen = places.size();
    return receive_once(message);
  }

  size_t send(std::span<const iovec> places) {
    // Without an address the bytes go to the connected peer, and a single buffer can take the
    // shorter call. MSG_NOSIGNAL makes a closed peer an EPIPE error instead of a signal to the
    // whole host process.
    return repeat(places, true, POLLOUT, [&](msghdr& message) {
      if (address.is_v4() || address.is_v6()) {
        message.msg_name = &address.any;
        message.msg_namelen = address.size();
      } else if (message.msg_iovlen == 1) {  // by far the most, and sooner done
        return ::send(host, message.msg_iov->iov_base, message.msg_iov->iov_len, flags | MSG_NOSIGNAL);
      }
      return sendmsg(host, &message, flags | MSG_NOSIGNAL);
    });
  }

 private:
  ssize_t receive_once(msghdr& message) {
    message.msg_name = &address.any;
    // Room for the longer of the two address kinds. The kernel overwrites this length, and the
    // flags too, with what it found.
    message.msg_namelen = sizeof address.v6;
    const ssize_t size = recvmsg(host, &message, flags);
    // Set when a datagram was longer than the places for it; the rest of that message is lost.
    if (size >= 0) truncated = message.msg_flags & MSG_TRUNC;
    return size;
  }

  template <class Attempt>
  size_t repeat(std::span<const iovec> places, bool all, short events, Attempt attempt) {
    auto step = [&](std::span<const iovec> left) {
      return when_ready(guest, host, events, blocks, [&] {
        // Built anew for each attempt, since an attempt writes to it: the name, its length and the
        // flags.
        msghdr message = {};
        message.msg_iov = const_cast<iovec*>(left.data());
        message.msg_iovlen = left.size();
        return attempt(message);
      });
    };
    return all && blocks ? move_all(places, step) : step(places);
  }
};

void sock_accept(Call& call, uint32_t fd, uint32_t flags, uint32_t out) {
  // The order of these checks decides which error the guest sees when several things are wrong.
  // They come before the accept, because a connection that was taken from the queue could not be
  // put back if its descriptor had nowhere to go.
  call.memory.check(out, sizeof(uint32_t));
  if (flags && flags != nonblock) throw Errno::inval;
  call.memory.check(out, sizeof(uint32_t), alignof(uint32_t));
  auto descriptor = call.guest.descriptors.get(fd);
  auto* listener = dynamic_cast<Listener*>(descriptor.get());
  if (!listener) {
    // A pipe is a channel too but no socket, so it gets notsock. A socket that doesn't listen gets
    // inval.
    bool other_socket = dynamic_cast<Channel*>(descriptor.get()) && !dynamic_cast<Pipe*>(descriptor.get());
    throw other_socket ? Errno::inval : Errno::notsock;
  }
  Address peer;
  auto mode = flags ? Channel::Mode::nonblocking : Channel::Mode::blocking;
  auto accepted = std::make_shared<Socket>(accept_connection(call.guest, *listener, peer), mode);
  call.memory.write(out, call.guest.descriptors.insert(std::move(accepted)));
}

Errno sock_recv(Call& call, uint32_t fd, uint32_t places, uint32_t count, uint32_t flags, uint32_t length_out,
                uint32_t flags_out) {
  if (flags & ~(peek | wait_for_all)) throw Errno::inval;
  auto descriptor = call.guest.descriptors.get(fd);
  if (!descriptor->readable) throw Errno::badf;
  // The places and both results are checked before anything is received: bytes taken from the
  // socket would be lost if a later check failed.
  Buffers buffers(call.memory, places, count);
  call.memory.check(length_out, sizeof(uint32_t), alignof(uint32_t));
  call.memory.check(flags_out, sizeof(uint16_t), alignof(uint16_t));

  Transfer transfer{call.guest, descriptor->host(), descriptor->blocks(), to_host(flags)};
  std::span<const iovec> to_fill = buffers.to_fill();
  size_t size = 0;
  // With no flags on a nonblocking descriptor, this asks the host directly and returns again as a
  // value. An interrupted call or another error is still thrown.
  if (!transfer.blocks && !flags) {
    // Servers ask before each wait whether there is something: a no must not cost an exception.
    const ssize_t received = transfer.receive_once(to_fill);
    if (received < 0 && errno == EAGAIN) return Errno::again;
    if (received < 0) throw from_errno(errno);
    size = size_t(received);
  } else if (flags & peek) {
    // Peeking fills the first place alone and is not repeated, since a second look would show the
    // same bytes again. With nothing to fill, the size stays 0 and the host isn't asked.
    const iovec place = first_place(to_fill);
    if (place.iov_len) size = transfer.receive({&place, 1}, false);
  } else {
    size = transfer.receive(to_fill, flags & wait_for_all);
  }
  buffers.filled(size);
  call.memory.write(length_out, uint32_t(size));
  call.memory.write(flags_out, uint16_t(transfer.truncated));
  return Errno::success;
}

void sock_send(Call& call, uint32_t fd, uint32_t places, uint32_t count, uint32_t flags,
               uint32_t length_out) {
  if (flags) throw Errno::inval;
  auto descriptor = call.guest.descriptors.get(fd);
  if (!descriptor->writable) throw Errno::badf;
  Buffers buffers(call.memory, places, count);
  call.memory.check(length_out, sizeof(uint32_t), alignof(uint32_t));
  Transfer transfer{call.guest, descriptor->host(), descriptor->blocks(), 0};
  call.memory.write(length_out, uint32_t(transfer.send(buffers.to_write())));
}

void shut_down(int host, uint32_t how) {
  // The guest's 1, 2 and 3 become 0, 1 and 2: reading, writing, both. Callers must have ruled out
  // 0 and anything above 3.
  if (::shutdown(host, int(how) - 1)) throw from_errno(errno);  // SHUT_RD is 0, a guest's 1
}

void sock_shutdown(Call& call, uint32_t fd, uint32_t how) {
  if (how > 3) throw Errno::inval;
  auto descriptor = call.guest.descriptors.get(fd);
  // Tested after the lookup, unlike the upper limit, so a bad descriptor with 0 is reported as a
  // bad descriptor.
  if (!how) throw Errno::inval;
  shut_down(descriptor->host(), how);
}

void shutdown(Call& call, uint32_t fd, uint32_t how) {
  auto socket = find_socket(call, fd);
  if (how < 1 || how > 3) throw Errno::inval;
  shut_down(socket->socket(), how);
}

uint32_t recvfrom(Call& call, uint32_t fd, uint32_t buffer, uint32_t size, uint32_t flags, uint32_t address,
                  uint32_t length) {
  auto socket = find_socket(call, fd);
  // The answer is a count that has to stay positive as a signed number, so a size of 0xffffffff is
  // cut to 0x7fffffff. The caller gets a short count, not an error.
  Buffers buffers(call.memory, Buffers::Range{buffer, std::min<uint32_t>(size, INT32_MAX)});
  AddressPlace place{address, length};
  place.check(call.memory);
  // no_wait counts twice: it keeps the transfer from waiting for readiness, and as MSG_DONTWAIT it
  // keeps the host's call from blocking.
  Transfer transfer{call.guest, socket->socket(), socket->blocks() && !(flags & no_wait), to_host(flags)};
  // Peeking wins over waiting for all, because repeated looks would fill the buffer with copies of
  // the same bytes.
  size_t received = transfer.receive(buffers.to_fill(), (flags & wait_for_all) && !(flags & peek));
  buffers.filled(received);
  place.write(call.memory, transfer.address);
  return uint32_t(received);
}

uint32_t sendto(Call& call, uint32_t fd, uint32_t buffer, uint32_t size, uint32_t flags, uint32_t address,
                uint32_t length) {
  auto socket = find_socket(call, fd);
  Buffers buffers(call.memory, Buffers::Range{buffer, std::min<uint32_t>(size, INT32_MAX)});
  Transfer transfer{call.guest, socket->socket(), socket->blocks() && !(flags & no_wait), to_host(flags)};
  // Address 0 means that none was given. The transfer's address then stays empty, and send()
  // leaves the destination to the connection.
  if (address) transfer.address = read_address(call.memory, address, length);
  return uint32_t(transfer.send(buffers.to_write()));
}

constexpr Import functions[] = {
    {"wasi_snapshot_preview1", "sock_accept", answers<sock_accept>},
    {"wasi_snapshot_preview1", "sock_recv", answers<sock_recv>},
    {"wasi_snapshot_preview1", "sock_send", answers<sock_send>},
    {"wasi_snapshot_preview1", "sock_shutdown", answers<sock_shutdown>},
    {"vidizud_os", "recvfrom", values<recvfrom>},
    {"vidizud_os", "sendto", values<sendto>},
    {"vidizud_os", "shutdown", values<shutdown>},
};

}  // namespace

const Imports transfer_functions = functions;

}  // namespace kivo::host
