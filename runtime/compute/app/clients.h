// Whose connections an app gets. Its port is open to every user of the machine, and what guards the project
// stands before it.
#pragma once

#include <sys/types.h>

namespace kivo::compute {

// Whether the other end of the socket is a program of this user.
bool is_client_of(uid_t user, int socket);

}  // namespace kivo::compute
