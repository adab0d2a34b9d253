// Whoever serves a port on 127.0.0.1 may offer it as a Unix socket as well. Guests of the same user connect
// to that instead, as each message then takes the system less work.
#pragma once

#include "common/fd.h"
#include "runtime/host/address.h"

namespace kivo::host {

Fd listen_at_shortcut(uint16_t port);            // none if somebody else has it
Fd connect_by_shortcut(const Address& address);  // none if there is none of ours

// Whether the other end of a Unix socket is this user's. Any user of the machine can connect to a shortcut.
bool is_other_end_ours(int socket);

}  // namespace kivo::host
