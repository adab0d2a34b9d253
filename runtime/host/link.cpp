/*
 * Builds the linker that resolves a general guest's imports, by defining the entries of the host's
 * function tables one table at a time.
 */
#include "runtime/host/threads.h"

namespace kivo::host {

engine::Linker link_general_guest(bool threaded) {
  engine::Linker linker;
  auto offer = [&](Imports functions) {
    for (const Import& import : functions) linker.define(import.module, import.name, import.function);
  };
  for (Imports functions :
       {guest_functions, file_functions, path_functions, poll_functions, socket_functions,
        socket_option_functions, transfer_functions, resolve_functions, connect_functions, process_functions})
    offer(functions);
  // Without these, a guest that imports them fails to link.
  if (threaded) offer(thread_functions);
  return linker;
}

}  // namespace kivo::host
