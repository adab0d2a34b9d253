// What takes long runs on short-lived threads of the host. The guest gets a descriptor at
// once, which becomes readable when there is an answer.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "runtime/host/guest.h"

namespace kivo::host {

// Two connected ends: the guest polls one, the thread answers through the other.
struct Pair {
  Pair();  // throws an Errno
  Fd guest, host;
};

// Throws Errno::again when the machine has no room for another thread.
void start_background(const char* name, std::function<void()> body);

// Sends all, unless the other end is closed.
void send_all(int socket, std::string_view bytes);

// The text in UTF-8 that a guest names, together with a place for the descriptor's number.
std::string read_text(Memory& memory, uint32_t text, uint32_t size, uint32_t out);

}  // namespace kivo::host
