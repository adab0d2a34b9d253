// The network and the files of a new container, while its first process may still arrange them. For this
// room.
#pragma once

#include <cstdint>
#include <set>
#include <vector>

#include "common/fd.h"
#include "runtime/compute/container/container.h"

namespace kivo::compute {

// Keeps the app from using up what the kernel has for each user, whose other programs need it too.
void limit_shares();

// Makes every address one of the container's own. So the listeners below get all connections, wherever they
// were meant to go, and others are refused.
void claim_all_addresses();

// The socket for questions about names, whatever server is asked, then a listener for each port.
std::vector<Fd> open_doors(const std::set<std::uint16_t>& ports);

// The tree in the current directory becomes "/", under a layer in memory that takes all changes. Nothing else
// of the machine stays reachable.
void enter_tree(const ContainerPlan& plan);

}  // namespace kivo::compute
