// The kernel's namespaces, limits and filters around an app. It sees its own files, its own processes and a
// network in which every address leads to us; nothing of the machine.
//
// All of it is made for a process with a single thread, which may have only one container.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "common/fd.h"

namespace kivo::compute {

struct ContainerPlan {
  std::filesystem::path tree;  // stays as it is: what the app writes lies in memory and goes with it
  std::string name;
  unsigned memory_mb;
  std::uint16_t port;             // on which the app listens
  std::set<std::uint16_t> doors;  // ports of other machines that it may ask for
  std::string variables = {};     // lines for /.kivo/config, which stay in memory, too
};

struct Container {
  pid_t init = 0;         // its end ends everything inside
  Fd link;                // for the functions below
  Fd console;             // what the app prints
  Fd names;               // UDP port 53, as the app sees it
  std::vector<Fd> doors;  // a listener for each of those ports, on every address there is
};

// Starts /.kivo/init in the tree. Of a process that root runs this makes an ordinary one. The container ends
// with this process, whatever ends that. Throws an Error that tells what the system forbids.
Container start_container(const ContainerPlan& plan);

// New TCP sockets that connect to what listens inside. None when the container has ended.
std::vector<Fd> sockets_inside(const Container& container);

// Asks everything inside to end, which it may refuse.
void ask_to_end(const Container& container);

}  // namespace kivo::compute
