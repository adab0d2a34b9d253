// Who is at the other end of a connection on this machine, which every user of it can open.
#pragma once

#include <sys/types.h>

#include <functional>
#include <optional>
#include <string>

#include "common/http/address.h"

namespace kivo::http {

// The user who has the client's end. None once that end is closed: by then the kernel calls it root's.
std::optional<uid_t> owner(const Address& client, const Address& listener);

// For ServerOptions::refuse, where neither addresses nor cookies are enough to come in, as other users of the
// machine can see them. Takes connections of the user who runs this process and, if that is root by way of
// sudo, of the one behind it; others are told "Only mia can WHAT." None where this system doesn't reveal who
// owns a connection.
std::function<std::string(const Address& client, const Address& listener)> only_this_user(
    const Address& listener, const std::string& what);

}  // namespace kivo::http
