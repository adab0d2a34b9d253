// Where an app may connect to. What isn't listed can't be reached.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "common/fd.h"
#include "runtime/host/address.h"

namespace kivo::compute {

inline constexpr std::uint16_t app_port = 8080;  // where apps listen

// One way out of an app.
struct Outbound {
  std::string name;  // as the app asks for it, or any_public
  std::uint16_t port = 0;
  host::Address address = {};  // what it reaches by that name
  host::Address from = {};     // our own end then, if the other side is to know the app by it
};

// In a name's place: whatever has a public address.
inline constexpr const char* any_public = "*public*";

// "api.internal:80=127.0.0.1:54321<127.64.0.1:0;*public*:443=0.0.0.0:0". The reader throws an Error that
// names the entry which it can't read.
std::string to_text(const std::vector<Outbound>& ways);
std::vector<Outbound> parse_outbound(std::string_view text);

// The way by which an app reaches `name`: one for exactly that, else that to public addresses, else null.
const Outbound* find_way(const std::vector<Outbound>& ways, std::string_view name, std::uint16_t port);

// A new socket that doesn't wait, for a connection by this way. None when descriptors are short.
Fd socket_for(const Outbound& way, const host::Address& to);

// Whether an address may be reached through `any_public`: it belongs to no machine's own or private network.
bool is_public(const host::Address& address);

// The first public address that the machine's resolver knows for `name`, with that port. Takes as long as the
// resolver does. None if there is none.
std::optional<host::Address> find_public(const std::string& name, std::uint16_t port);

}  // namespace kivo::compute
