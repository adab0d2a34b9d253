/*
 * Translates socket addresses between the layout guests use and the host's own. Reading copies at
 * most 28 bytes into a zeroed structure and chooses the family by the guest's numbering. Writing
 * fills the same structure, cuts it to the guest's room and reports the full size.
 */
#include "runtime/host/guest_address.h"

#include <algorithm>

namespace kivo::host {
namespace {

// As guests write it: an IPv4 address ends after 16 bytes.
struct GuestAddress {
  // The port is copied unswapped both ways, so guests hold it in network byte order.
  uint16_t family, port;
  uint32_t ipv4_or_flow;
  uint8_t ipv6[16];
  uint32_t scope, unused;
};
constexpr uint16_t guest_ipv4 = 1, guest_ipv6 = 2;
constexpr uint32_t ipv4_least = 8, ipv4_size = 16, ipv6_least = 28, ipv6_size = sizeof(GuestAddress);

}  // namespace

Address read_address(Memory& memory, uint32_t address, uint32_t size) {
  if (size < sizeof(uint16_t)) throw Errno::inval;
  GuestAddress given = {};
  std::string bytes = memory.read_bytes(address, std::min(size, ipv6_least));
  std::memcpy(&given, bytes.data(), bytes.size());

  Address read;
  // Eight bytes suffice here: family, port and the IPv4 address.
  if (given.family == guest_ipv4 && size >= ipv4_least) {
    read.v4.sin_family = AF_INET;
    read.v4.sin_port = given.port;
    read.v4.sin_addr.s_addr = given.ipv4_or_flow;
  } else if (given.family == guest_ipv6 && size >= ipv6_least) {
    read.v6.sin6_family = AF_INET6;
    read.v6.sin6_port = given.port;
    read.v6.sin6_flowinfo = given.ipv4_or_flow;
    std::memcpy(&read.v6.sin6_addr, given.ipv6, sizeof given.ipv6);
    read.v6.sin6_scope_id = given.scope;
  } else {
    throw Errno::afnosupport;
  }
  return read;
}

void AddressPlace::check(Memory& memory) const {
  if (address && length) memory.check(address, std::min(memory.read<uint32_t>(length), ipv6_size));
}

void AddressPlace::write(Memory& memory, const Address& told) const {
  if (!address || !length || (!told.is_v4() && !told.is_v6())) return;
  GuestAddress full = {};
  uint32_t size = told.is_v4() ? ipv4_size : ipv6_size;
  if (told.is_v4()) {
    full.family = guest_ipv4;
    full.port = told.v4.sin_port;
    full.ipv4_or_flow = told.v4.sin_addr.s_addr;
  } else {
    full.family = guest_ipv6;
    full.port = told.v6.sin6_port;
    full.ipv4_or_flow = told.v6.sin6_flowinfo;
    std::memcpy(full.ipv6, &told.v6.sin6_addr, sizeof full.ipv6);
    full.scope = told.v6.sin6_scope_id;
  }
  // An IPv6 address told into 20 bytes of room writes 20 bytes but stores 32 as the length, so the
  // guest can see that it was cut.
  uint32_t room = std::min(memory.read<uint32_t>(length), size);
  memory.write_bytes(address, {reinterpret_cast<const char*>(&full), room});
  memory.write(length, size);
}

}  // namespace kivo::host
