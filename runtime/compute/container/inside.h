// What happens inside a container, before its app starts and while it runs. For this room.
#pragma once

#include <vector>

#include "common/fd.h"
#include "runtime/compute/container/container.h"

namespace kivo::compute {

// The first process's end of the link, over which it is asked with single bytes.
inline constexpr int link_inside = 3;
inline constexpr char wants_sockets = 's', wants_end = 'e';

// Arranges the new namespaces, starts the app, tells the host process that it has, and looks after it until
// it ends. The tree is the current directory. Throws an Error while nothing runs yet.
[[noreturn]] void run_inside(const ContainerPlan& plan);

// Descriptors in a message. None when the other end is closed.
void send_files(int link, const std::vector<Fd>& files);
std::vector<Fd> receive_files(int link);

}  // namespace kivo::compute
