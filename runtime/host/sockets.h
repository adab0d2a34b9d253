// The sockets of a guest.
#pragma once

#include "common/mutex.h"
#include "runtime/host/accept_queue.h"
#include "runtime/host/address.h"
#include "runtime/host/channel.h"

namespace kivo::host {

bool is_datagram(int host_socket);  // false when the host can't tell

class Socket : public Channel {
 public:
  struct Option {
    int level, name;  // the host's
    std::string value;
  };
  struct State {
    std::vector<Option> options;         // set before it was bound
    std::optional<Address> peer;         // of a connection that came through a queue
    std::shared_ptr<void> claim;         // on a prepared port, given back with the last reference
    std::shared_ptr<AcceptQueue> queue;  // what it accepts from, instead of the host
    uint16_t virtual_port = 0;           // the prepared port, as the guest sees it
    bool bound = false;
    bool is_private = false;  // as the prepared port is
  };

  Socket(Fd host, Mode mode) : Channel(std::move(host), true, true, mode) {}
  Socket(Fd host, Mode mode, State state)
      : Channel(std::move(host), true, true, mode), state(std::move(state)) {}

  // The host's socket, also of a listener, which can't be read or written.
  int socket() { return Channel::host(); }

  Mutex lock;
  State state GUARDED_BY(lock);
};

// A socket that the guest made or accepted with its own socket functions.
class GuestSocket final : public Socket {
 public:
  using Socket::Socket;
  FileType type() override {
    return is_datagram(socket()) ? FileType::datagram_socket : FileType::stream_socket;
  }
  size_t write_at(std::span<const iovec>, uint64_t) override { throw Errno::spipe; }
  uint64_t seek(int64_t, int) override { throw Errno::spipe; }
  void advise() override { throw Errno::spipe; }
};

class DatagramSocket final : public Socket {
 public:
  explicit DatagramSocket(Fd host) : Socket(std::move(host), Mode::always_nonblocking) {}
  FileType type() override { return FileType::datagram_socket; }
};

// A listener that the guest was given when it started.
class Listener final : public Socket {
 public:
  explicit Listener(Fd host) : Socket(std::move(host), Mode::nonblocking) {}
  size_t read(Call&, std::span<const iovec>) override { throw Errno::badf; }
  size_t write(Call&, std::span<const iovec>) override { throw Errno::badf; }
  uint64_t available() override { return 1; }
  int host() override { throw Errno::badf; }
};

// Throws Errno::badf for an unknown number, Errno::notsock for what is no socket.
std::shared_ptr<Socket> find_socket(Call& call, uint32_t fd);

// Accepts one connection of the host.
Fd accept_connection(Guest& guest, Socket& listener, Address& peer);

}  // namespace kivo::host
