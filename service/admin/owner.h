// Whose connections the administration takes. Its addresses and cookies can be seen by other users of the
// machine, so neither is enough to come in.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>

#include "common/http/address.h"

namespace kivo::admin {

// What to tell a client that belongs to neither the user who runs this process nor, if that is root by way of
// sudo, the one behind it. "" for these two.
std::string refuse_other_users(const http::Address& client, const http::Address& listener);

}  // namespace kivo::admin
