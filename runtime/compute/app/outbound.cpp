/*
 * Handles the list of places that an app may connect to: to_text and parse_outbound turn it into
 * one string and back, find_way picks the entry for a name and port, and socket_for opens a socket
 * for it. For any_public the address itself decides, through find_public and is_public: it must
 * lie outside the reserved ranges, and must not be this machine's own or, with IPv6, in its
 * network. When the machine's own addresses can't be listed, no address counts as public.
 */
#include "runtime/compute/app/outbound.h"

#include <arpa/inet.h>
#include <ifaddrs.h>

#include <algorithm>
#include <charconv>
#include <cstring>

#include "common/error.h"
#include "common/numbers.h"
#include "common/text.h"
#include "runtime/host/lookup.h"

namespace kivo::compute {
namespace {

Outbound parse_entry(std::string_view entry) {
  const size_t equals = entry.find('='), colon = entry.substr(0, equals).rfind(':');
  if (equals != entry.npos && colon != entry.npos) {
    const auto port = read_signed_number<std::uint16_t>(entry.substr(colon + 1, equals - colon - 1));
    const size_t mark = std::min(entry.find('<', equals), entry.size());
    const auto address = host::Address::parse(entry.substr(equals + 1, mark - equals - 1));
    const auto from = mark == entry.size() ? host::Address() : host::Address::parse(entry.substr(mark + 1));
    if (port && address && from) return {std::string(entry.substr(0, colon)), *port, *address, *from};
  }
  throw Error("bad egress entry " + std::string(entry));
}

bool is_public_v4(std::uint32_t address) {
  static constexpr struct {
    std::uint32_t start;
    int bits;
  } reserved[] = {
      {0x00000000, 8},   // this network
      {0x0a000000, 8},   // private
      {0x64400000, 10},  // between a provider and its customers
      {0x7f000000, 8},   // this machine
      {0xa9fe0000, 16},  // without a network's consent
      {0xac100000, 12},  // private
      {0xc0000000, 16},  // protocols and examples
      {0xc0a80000, 16},  // private
      {0xc6120000, 15},  // for measurements
      {0xc6336400, 24},  // examples
      {0xcb007100, 24},  // examples
      {0xe0000000, 3},   // many at once, or nobody yet
  };
  return std::none_of(std::begin(reserved), std::end(reserved),
                      [&](const auto& range) { return (address ^ range.start) >> (32 - range.bits) == 0; });
}

// This machine may have public addresses itself. With IPv6 all of its network does, behind one firewall.
bool is_near(const host::Address& address) {
  ifaddrs* own = nullptr;
  if (getifaddrs(&own) < 0) return true;
  bool near = false;
  for (const ifaddrs* one = own; one && !near; one = one->ifa_next) {
    // An interface may have no address. With the same family, the copy below has the right size.
    if (!one->ifa_addr || one->ifa_addr->sa_family != address.any.sa_family) continue;
    host::Address other;
    std::memcpy(&other.any, one->ifa_addr, address.size());
    // IPv4 compares the whole address, IPv6 the first 8 bytes, which are the /64 network.
    near = address.is_v4() ? other.v4.sin_addr.s_addr == address.v4.sin_addr.s_addr
                           : !std::memcmp(&other.v6.sin6_addr, &address.v6.sin6_addr, 8);
  }
  freeifaddrs(own);
  return near;
}

}  // namespace

std::string to_text(const std::vector<Outbound>& ways) {
  std::string text;
  for (const Outbound& way : ways) {
    text += (text.empty() ? "" : ";") + way.name + ":" + std::to_string(way.port) + "=" + way.address.text();
    if (way.from.is_v4()) text += "<" + way.from.text();
  }
  return text;
}

std::vector<Outbound> parse_outbound(std::string_view text) {
  std::vector<Outbound> ways;
  while (!text.empty())
    if (const std::string_view entry = cut(text, ';'); !entry.empty()) ways.push_back(parse_entry(entry));
  return ways;
}

const Outbound* find_way(const std::vector<Outbound>& ways, std::string_view name, std::uint16_t port) {
  auto first = [&](auto fits) -> const Outbound* {
    auto found = std::find_if(ways.begin(), ways.end(),
                              [&](const Outbound& way) { return way.port == port && fits(way.name); });
    return found == ways.end() ? nullptr : &*found;
  };
  // An exact entry wins even if one for any_public stands before it. The pointer leads into
  // `ways`, and is good only while that stays unchanged.
  const Outbound* exact = first([&](const std::string& listed) { return same_letters(listed, name); });
  return exact ? exact : first([](const std::string& listed) { return listed == any_public; });
}

Fd socket_for(const Outbound& way, const host::Address& to) {
  Fd made(socket(to.any.sa_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  // A failed bind also gives an empty Fd, not an Error.
  if (made && way.from.is_v4() && bind(made.get(), &way.from.any, way.from.size()) < 0) return {};
  return made;
}

bool is_public(const host::Address& address) {
  if (address.is_v4()) return is_public_v4(ntohl(address.v4.sin_addr.s_addr)) && !is_near(address);
  if (!address.is_v6()) return false;
  const in6_addr& v6 = address.v6.sin6_addr;
  if (IN6_IS_ADDR_V4MAPPED(&v6)) {
    host::Address plain = host::Address::loopback(0);
    std::memcpy(&plain.v4.sin_addr, v6.s6_addr + 12, sizeof plain.v4.sin_addr);
    return is_public(plain);
  }
  // The first two groups of the address: 2001:db8::1 gives 0x2001 and 0xdb8, and so is an example.
  const unsigned first = v6.s6_addr[0] << 8 | v6.s6_addr[1], second = v6.s6_addr[2] << 8 | v6.s6_addr[3];
  const bool tunnel = first == 0x2002, protocols = first == 0x2001 && second < 0x200,
             examples = (first == 0x2001 && second == 0xdb8) || (first == 0x3fff && second < 0x1000);
  return first >= 0x2000 && first <= 0x3fff && !tunnel && !protocols && !examples && !is_near(address);
}

std::optional<host::Address> find_public(const std::string& name, std::uint16_t port) {
  for (const host::Address& address : host::look_up(name, AF_UNSPEC).addresses)
    if (is_public(address)) return address.with_port(port);
  return std::nullopt;
}

}  // namespace kivo::compute
