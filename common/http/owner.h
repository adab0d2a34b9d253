// Who is at the other end of a connection on this machine, which every user of it can open.
#pragma once

#include <sys/types.h>

#include <optional>

#include "common/http/address.h"

namespace kivo::http {

// The user who has the client's end. None once that end is closed: by then the kernel calls it root's.
std::optional<uid_t> owner(const Address& client, const Address& listener);

}  // namespace kivo::http
