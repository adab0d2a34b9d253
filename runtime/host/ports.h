// Ports that the host prepared for a guest, so that its own bind() may take them.
#pragma once

#include <atomic>
#include <memory>
#include <variant>

#include "common/fd.h"
#include "runtime/host/address.h"

namespace kivo::host {

class AcceptQueue;  // of connections made inside the host

struct PreparedPort {
  uint16_t port;  // as the guest sees it
  bool ipv4;
  // Where a connection to the port goes: a listener of the host, an address, or nowhere.
  std::variant<std::monostate, Fd, Address> target;
  std::shared_ptr<AcceptQueue> queue;  // unless the target is a listener
  bool is_private = false;             // takes connections of this user's processes only
  // True while a socket of the guest holds the port.
  std::shared_ptr<std::atomic<bool>> claimed = std::make_shared<std::atomic<bool>>(false);
};

}  // namespace kivo::host
