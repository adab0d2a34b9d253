// Connections made inside the host, which wait for a guest to accept them on one of its
// prepared ports.
#pragma once

#include <deque>
#include <memory>
#include <optional>

#include "common/fd.h"
#include "common/mutex.h"
#include "common/thread.h"
#include "runtime/host/address.h"

namespace kivo::host {

struct QueuedConnection {
  Fd socket;
  Address address;    // of the peer
  bool virtual_peer;  // the guest is told `address`, which the socket itself doesn't know
};

class AcceptQueue {
 public:
  // Of `capacity` connections at most, at least 1. Throws an Error.
  AcceptQueue(uint16_t port, size_t capacity);

  uint16_t port() const { return port_; }  // as the guest sees it

  // Readable while a connection waits.
  int wake_channel() const { return wake_read_.get(); }

  // Throws an Error, with the connection closed, when the queue is full or closed.
  void push(QueuedConnection connection);

  std::optional<QueuedConnection> pop();

  // Closes what waits, and refuses what comes later.
  void close();

 private:
  const uint16_t port_;
  const size_t capacity_;
  Fd wake_read_, wake_write_;

  Mutex lock_;
  std::deque<QueuedConnection> waiting_ GUARDED_BY(lock_);  // one byte is in the channel unless this is empty
  bool closed_ GUARDED_BY(lock_) = false;
};

// Brings a listener's connections into a queue, on a thread of its own. Those that the queue refuses are
// closed.
class AcceptLoop {
 public:
  AcceptLoop(Fd listener, std::shared_ptr<AcceptQueue> queue);  // throws an Error
  ~AcceptLoop();                                                // closes the listener

 private:
  Fd stop_;  // its other end tells the thread when this one is closed
  Thread thread_;
};

}  // namespace kivo::host
