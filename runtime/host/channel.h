// Sockets and pipes of the host, as descriptors of a guest. The host's side never blocks:
// a guest that wants to block waits in wait_ready, where its end or an interruption finds it.
#pragma once

#include <cerrno>
#include <functional>

#include "runtime/host/guest.h"

namespace kivo::host {

// Waits until `host` is ready for POLLIN or POLLOUT. Throws Errno::intr when the guest's
// latch is set or interrupted before that.
void wait_ready(Guest& guest, int host, short events);

// Repeats a system call that finds `host` not ready, as soon as it is, if `blocks`.
// `attempt` returns what the system call does, -1 with errno for a failure.
template <class Attempt>
size_t when_ready(Guest& guest, int host, short events, bool blocks, Attempt attempt) {
  for (;;) {
    auto result = attempt();
    if (result >= 0) return size_t(result);
    if (errno == EINTR && !guest.finished->done()) continue;
    if (errno != EAGAIN || !blocks) throw from_errno(errno);
    wait_ready(guest, host, events);
  }
}

// Moves all bytes of `places` in as many steps as it takes. `step` gets the places that are
// left and returns the bytes it moved. A step of 0 bytes is the last; so is one that throws
// an Errno, which is passed on only when nothing has moved yet.
size_t move_all(std::span<const iovec> places, const std::function<size_t(std::span<const iovec>)>& step);

size_t size_of(std::span<const iovec> places);

// The first place that has room, if any: one call of the system fills or writes this much, and the
// guest asks again for the rest.
iovec first_place(std::span<const iovec> places);

class Channel : public Descriptor {
 public:
  // Whether reads and writes wait, and whether the guest may change that.
  enum class Mode { blocking, nonblocking, always_nonblocking };

  // Throws an Errno when `host` can't be made non-blocking.
  Channel(Fd host, bool readable, bool writable, Mode mode);

  FileType type() override { return FileType::stream_socket; }
  uint16_t flags() override { return blocks() ? 0 : nonblock; }
  void set_flags(uint16_t flags) override;

  size_t read(Call& call, std::span<const iovec> places) override;
  size_t write(Call& call, std::span<const iovec> places) override;

  Wait wait() override { return {host_.get()}; }
  uint64_t available() override;

  int host() override { return host_.get(); }
  bool blocks() override { return mode_ == Mode::blocking; }

 private:
  virtual ssize_t write_once(std::span<const iovec> places);

  const Fd host_;
  std::atomic<Mode> mode_;
};

class Pipe final : public Channel {
 public:
  enum class End { read, write };
  Pipe(Fd host, End end) : Channel(std::move(host), end == End::read, end == End::write, Mode::blocking) {}

  FileType type() override { return FileType::unknown; }
  size_t write_at(std::span<const iovec>, uint64_t) override { throw Errno::spipe; }
  uint64_t seek(int64_t, int) override { throw Errno::spipe; }
  void advise() override { throw Errno::spipe; }

 private:
  ssize_t write_once(std::span<const iovec> places) override;
};

// The bytes that can be read from a host descriptor at once, but never less than 1.
uint64_t readable_bytes(int host);

}  // namespace kivo::host
