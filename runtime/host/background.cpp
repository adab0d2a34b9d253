/*
 * Holds the steps around a background answer: read_text checks the guest's arguments, Pair
 * connects the two sides, start_background runs the work, and send_all delivers bytes to the other
 * end.
 */
#include "runtime/host/background.h"

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "common/text.h"
#include "common/thread.h"

namespace kivo::host {

Pair::Pair() {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends)) throw from_errno(errno);
  guest = Fd(ends[0]);
  host = Fd(ends[1]);
}

void start_background(const char* name, std::function<void()> body) {
  constexpr size_t stack = 256 << 10;
  try {
    Thread(name, std::move(body), stack).detach();
  } catch (const Error&) {
    throw Errno::again;
  }
}

void send_all(int socket, std::string_view bytes) {
  while (!bytes.empty()) {
    ssize_t sent = send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (sent < 0 && errno != EINTR) return;
    // An interrupted send returns -1, which counts as 0 bytes here, so the same bytes are tried
    // again.
    bytes.remove_prefix(size_t(std::max<ssize_t>(sent, 0)));
  }
}

std::string read_text(Memory& memory, uint32_t text, uint32_t size, uint32_t out) {
  constexpr uint32_t most = 1024;  // names of hosts have no more than 253 bytes
  memory.check(text, size);
  // Checked before any work starts, so that a bad place for the result is refused early.
  memory.check(out, sizeof(uint32_t), alignof(uint32_t));
  if (size > most) throw Errno::inval;
  std::string bytes = memory.read_bytes(text, size);
  if (!is_utf8(bytes)) throw Errno::inval;
  return bytes;
}

}  // namespace kivo::host
