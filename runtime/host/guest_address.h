// Network addresses as they lie in guest memory.
#pragma once

#include "runtime/host/address.h"
#include "runtime/host/memory.h"

namespace kivo::host {

// Throws Errno::afnosupport for what is neither IPv4 nor IPv6.
Address read_address(Memory& memory, uint32_t address, uint32_t size);

// A place where the guest wants to be told an address; if one of the pointers is 0, nowhere.
struct AddressPlace {
  uint32_t address, length;  // `length` points to the room there is, and then to the full size

  void check(Memory& memory) const;  // to be called before anything happens
  void write(Memory& memory, const Address& told) const;
};

}  // namespace kivo::host
