/*
 * Carries a guest's reads and writes over to non-blocking descriptors of the host. An attempt that
 * finds the descriptor not ready either fails or waits in wait_ready, depending on the mode kept
 * in the Channel, not on the kernel's flag. Blocking writes go through move_all, which repeats
 * until the bytes are gone; a read makes do with one place and what is there.
 */
#include "runtime/host/channel.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>

namespace kivo::host {
namespace {

// With places of 3 and 5 bytes and a size of 4, the first is dropped and the second keeps its last
// 4 bytes.
std::vector<iovec> without_first(std::span<const iovec> places, size_t size) {
  std::vector<iovec> rest;
  for (iovec place : places) {
    size_t gone = std::min(size, place.iov_len);
    size -= gone;
    if (gone < place.iov_len)
      rest.push_back({static_cast<char*>(place.iov_base) + gone, place.iov_len - gone});
  }
  return rest;
}

}  // namespace

size_t size_of(std::span<const iovec> places) {
  size_t size = 0;
  for (const iovec& place : places) size += place.iov_len;
  return size;
}

void wait_ready(Guest& guest, int host, short events) {
  Latch& latch = *guest.finished;
  for (;;) {
    if (latch.done() || latch.take_interrupt()) throw Errno::intr;
    pollfd entries[] = {{host, events, 0}, {latch.wake_channel(), POLLIN, 0}};
    if (poll(entries, 2, -1) < 0) {
      if (errno == EINTR) continue;
      throw from_errno(errno);
    }
    // Looked at before the host's entry, so an interruption wins when both are ready.
    if (entries[1].revents) {
      latch.take_interrupt();
      throw Errno::intr;
    }
    if (entries[0].revents) return;
  }
}

size_t move_all(std::span<const iovec> places, const std::function<size_t(std::span<const iovec>)>& step) {
  const size_t wanted = size_of(places);
  std::vector<iovec> rest;
  size_t total = 0;
  for (;;) {
    size_t moved;
    try {
      moved = step(places);
    } catch (Errno) {
      // The bytes already moved must be reported, or the guest would send them twice: if 6 of 10
      // went out before the error, this returns 6.
      if (total) return total;
      throw;
    }
    total += moved;
    if (!moved || total >= wanted) return total;
    // `places` may be a view of `rest` itself. The new list is complete before it replaces the old
    // one, and the next line renews the view.
    rest = without_first(places, moved);
    places = rest;
  }
}

iovec first_place(std::span<const iovec> places) {
  auto found =
      std::find_if(places.begin(), places.end(), [](const iovec& place) { return place.iov_len > 0; });
  return found == places.end() ? iovec{} : *found;
}

Channel::Channel(Fd host, bool readable, bool writable, Mode mode)
    : Descriptor(readable, writable), host_(std::move(host)), mode_(mode) {
  int flags = fcntl(host_.get(), F_GETFL);
  if (flags < 0) throw from_errno(errno);
  if (!(flags & O_NONBLOCK) && fcntl(host_.get(), F_SETFL, flags | O_NONBLOCK)) throw from_errno(errno);
}

// A fixed channel accepts nonblock, which changes nothing, and refuses 0. The others accept both,
// and refuse any other bit.
void Channel::set_flags(uint16_t flags) {
  bool fixed = mode_ == Mode::always_nonblocking;
  if (flags == nonblock && fixed) return;
  if ((flags && flags != nonblock) || fixed) throw Errno::inval;
  mode_ = flags ? Mode::nonblocking : Mode::blocking;
}

size_t Channel::read(Call& call, std::span<const iovec> places) {
  // Asked even when there is no room to read into, since a derived class may throw here.
  const int from = host();
  const iovec place = first_place(places);
  if (!place.iov_len) return 0;
  return when_ready(call.guest, from, POLLIN, blocks(),
                    [&] { return ::read(from, place.iov_base, place.iov_len); });
}

size_t Channel::write(Call& call, std::span<const iovec> places) {
  // Read once, so that a change of mode from another thread doesn't alter a write halfway.
  bool waits = blocks();
  auto step = [&](std::span<const iovec> left) {
    return when_ready(call.guest, host(), POLLOUT, waits, [&] { return write_once(left); });
  };
  return waits ? move_all(places, step) : step(places);
}

ssize_t Channel::write_once(std::span<const iovec> places) {
  msghdr message = {};
  message.msg_iov = const_cast<iovec*>(places.data());
  message.msg_iovlen = places.size();
  // Without this flag, writing to a closed connection would raise SIGPIPE in the host's process.
  return sendmsg(host(), &message, MSG_NOSIGNAL);
}

uint64_t Channel::available() { return readable_bytes(host_.get()); }

ssize_t Pipe::write_once(std::span<const iovec> places) {
  // sendmsg works on sockets alone, so pipes need their own call.
  return writev(host(), places.data(), int(places.size()));
}

uint64_t readable_bytes(int host) {
  int bytes = 0;
  // At the end of the stream there are 0 bytes, yet a read returns at once; the 1 stands for that,
  // and for a failed ioctl.
  return ioctl(host, FIONREAD, &bytes) ? 1 : uint64_t(std::max(bytes, 1));
}

}  // namespace kivo::host
